import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'
import { endsSentence, normalizeRequestPrefix } from '../typing/text/writing-context.ts'
import { MAX_CANDIDATE_CHARS, normalizeSuggestionText } from './candidate-text.ts'

/** The user's own earlier texts that may go on here. */
interface LocalCandidateHints {
  /** With a blank in front where they begin a new word. */
  continuationHints: readonly string[]
  relatedHints: readonly string[]
  phraseHints: readonly string[]
}

interface LocalCandidateEntry {
  text: string
  /** Goes on with the last word. */
  attachToPrefix: boolean
}

const WITHIN_WORD = new RegExp(`(?![${UNSPACED_SCRIPTS}])[\\p{L}\\p{N}]$`, 'u')

/** How many of the text's last words the candidate begins with, in characters; a single one is chance. */
function suffixPrefixOverlap(prefix: string, candidate: string): number {
  const [before, after] = [prefix.toLowerCase(), candidate.toLowerCase()]
  for (let length = Math.min(before.length, after.length); length >= 2; length -= 1) {
    if (before.endsWith(after.slice(0, length)) && !WITHIN_WORD.test(before.slice(0, -length))) return length
  }
  return 0
}

/** Suggestions without a model. */
export function buildLocalSuggestionCandidateEntries(
  prefix: string,
  hints: LocalCandidateHints,
  limit = 3,
  maxChars = MAX_CANDIDATE_CHARS,
  { wordFinished = /\s$/.test(prefix) }: { wordFinished?: boolean } = {},
): LocalCandidateEntry[] {
  const most = Math.max(0, Math.floor(limit))
  const longest = Math.max(0, Math.floor(maxChars))
  if (most === 0 || longest < 2) return []
  const written = normalizeRequestPrefix(prefix)
  const seen = new Set([written.toLowerCase()])
  const entries: LocalCandidateEntry[] = []
  const add = (text: string | null, attachToPrefix = false) => {
    if (!text || seen.has(text.toLowerCase()) || entries.length >= most) return
    seen.add(text.toLowerCase())
    entries.push({ text, attachToPrefix })
  }

  for (const hint of hints.continuationHints) {
    const text = normalizeSuggestionText(hint, longest)
    const isRestated = written !== '' && text?.toLowerCase().startsWith(written.toLowerCase())
    const isMidWord = !/^\s/.test(hint)
    if (!isRestated && !(isMidWord && wordFinished)) add(text, isMidWord)
  }
  for (const hint of [...hints.relatedHints, ...hints.phraseHints]) {
    if (entries.length >= most) break
    const text = normalizeSuggestionText(hint, longest)
    if (!text) continue
    const overlap = suffixPrefixOverlap(written, text)
    if (overlap === 0) {
      if (endsSentence(written) && !written.toLowerCase().includes(text.toLowerCase())) add(text)
      continue
    }
    const rest = text.slice(overlap)
    const isMidWord = !/^\s/.test(rest)
    if (!isMidWord || !wordFinished) add(normalizeSuggestionText(rest, longest), isMidWord)
  }
  return entries
}
