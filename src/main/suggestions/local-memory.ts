import { buildLocalSuggestionCandidateEntries } from '../../shared/suggestions/local-candidates.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { normalizeSessionPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { collectMemoryHints, type SuggestionMemoryHints } from './memory-hints.ts'
import { readPolicyConfig } from './suggestion-settings.ts'

/** What the user wrote before that goes on here; null once they are somewhere else. */
export function findLocalSuggestions(
  generatedFor: string,
  context: TypedContext,
  latest: TypedContext | null,
  memory: SuggestionMemoryHints | null,
): { candidates: SuggestionCandidate[]; hints: SuggestionMemoryHints } | null {
  const isThere =
    latest?.appName === context.appName &&
    latest.windowTitle === context.windowTitle &&
    normalizeSessionPrefix(latest.prefix) === generatedFor
  if (!isThere || !isOpenToMemory(latest)) return null
  const { maxCandidates, maxChars } = readPolicyConfig()
  const hints = memory ?? collectMemoryHints(generatedFor, context)
  const entries = buildLocalSuggestionCandidateEntries(
    generatedFor,
    {
      continuationHints: hints.continuationHints,
      relatedHints: [...hints.followUpHints, ...hints.relatedHints],
      phraseHints: [...hints.phraseHints, ...hints.fallbackPhraseHints],
    },
    maxCandidates,
    maxChars,
    { wordFinished: /\s$/.test(latest.prefix) },
  )
  const candidates = entries.map(({ text, attachToPrefix }, rank) => ({
    text,
    rank,
    ...(attachToPrefix && { joint: 'attach' as const }),
  }))
  return { candidates, hints }
}

function isOpenToMemory({ available, isEditable, isPassword, isComposing, hasSelection }: TypedContext): boolean {
  return available && isEditable && !isPassword && !isComposing && !hasSelection
}
