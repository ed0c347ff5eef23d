import { type PersonalizationContext, scoreCandidatePersonalization } from '../typing/personal/personalization.ts'
import type { SuggestionCandidate } from '../typing/suggestion-state.ts'
import { collapseBlanks, SENTENCE_TERMINATORS } from '../typing/text/characters.ts'

const FINAL_PUNCTUATION = new RegExp(`[${SENTENCE_TERMINATORS},]+$`)
const MIN_PERSONAL_SCORE = 1.5
/** Scores closer than this don't change the order. */
const CLEARLY_BETTER = 0.8

/** Whether one of them says the same, or goes on with the same words. */
export function isDuplicateCandidateText(text: string, existing: readonly SuggestionCandidate[]): boolean {
  const candidate = collapseBlanks(text).toLowerCase()
  return existing.some((other) => {
    const known = collapseBlanks(other.text).toLowerCase()
    return known.startsWith(candidate) || candidate.startsWith(known)
  })
}

/** The final punctuation makes no difference. */
export function sameCandidateText(a: string, b: string): boolean {
  const [one, other] = [a, b].map((text) => text.replace(/\s+/g, ' ').replace(FINAL_PUNCTUATION, '').trim())
  return one === other
}

/** Moves up what the user would rather write, when the newest one is of that kind. */
export function rerankFilledCandidates(
  candidates: readonly SuggestionCandidate[],
  newText: string,
  context: PersonalizationContext,
): SuggestionCandidate[] {
  if (candidates.length < 2 || scoreCandidatePersonalization(newText, context) < MIN_PERSONAL_SCORE) {
    return withRanks(candidates)
  }
  const ordered: { candidate: SuggestionCandidate; score: number }[] = []
  for (const candidate of candidates.filter(({ source }) => source !== 'personal')) {
    const score = scoreCandidatePersonalization(candidate.text, context)
    // "Clearly better" isn't transitive, which a built-in sort needs; this walk doesn't.
    let index = ordered.length
    while (index > 0 && score - (ordered[index - 1]?.score ?? 0) >= CLEARLY_BETTER) index -= 1
    ordered.splice(index, 0, { candidate, score })
  }
  return withRanks([
    ...candidates.filter(({ source }) => source === 'personal'),
    ...ordered.map(({ candidate }) => candidate),
  ])
}

export function withRanks(candidates: readonly SuggestionCandidate[]): SuggestionCandidate[] {
  return candidates.map((candidate, rank) => ({ ...candidate, rank }))
}
