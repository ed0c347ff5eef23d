import type { PersonalPhraseEntry } from '../typing/input-telemetry.ts'
import { appKey } from '../typing/personal/related-sentences.ts'
import { extractTerms } from '../typing/personal/terms.ts'

interface PhraseHintOptions {
  now?: number
  halfLifeDays?: number
  appName?: string | null
  /** What the text at hand is about; phrases about other things are left out then. */
  relevanceTerms?: ReadonlySet<string>
  /** Asked of the best ones only. */
  accepts?: (phrase: string) => boolean
}

const DAY_MS = 86_400_000
const LONGEST_PHRASE = 160
const TERMS_COMPARED = 16

/** The user's own phrases that are worth showing to a model: used often, lately, and in the same application. */
export function selectPhraseHints(
  phrases: readonly PersonalPhraseEntry[],
  prefix: string,
  limit = 5,
  { now = Date.now(), halfLifeDays = 30, appName, relevanceTerms, accepts = () => true }: PhraseHintOptions = {},
): string[] {
  const tail = prefix.trimEnd().toLowerCase()
  const application = appKey(appName)
  const scored = phrases
    .filter(({ phrase }) => phrase.length <= LONGEST_PHRASE && !(tail && phrase.toLowerCase().endsWith(tail)))
    .map((entry) => {
      const usedAt = entry.lastUsedAt ?? entry.createdAt
      const age = Math.max(0, (now - usedAt) / DAY_MS)
      const isSameApp = application !== null && appKey(entry.appName) === application
      const relevance = relevanceTerms ? countSharedTerms(entry.phrase, relevanceTerms) : 0
      const score =
        (1 + Math.log2(Math.max(1, entry.count))) *
        0.5 ** (age / halfLifeDays) *
        (isSameApp ? 1.75 : 1) *
        (1 + 1.5 * relevance)
      return { entry, usedAt, isFitting: isSameApp || relevance > 0, score }
    })
    .filter(({ isFitting }) => !relevanceTerms?.size || isFitting)
  scored.sort(
    (a, b) =>
      b.score - a.score || b.entry.count - a.entry.count || b.usedAt - a.usedAt || (a.entry.id < b.entry.id ? -1 : 1),
  )
  const chosen: string[] = []
  for (const { entry } of scored) {
    if (chosen.length >= Math.floor(limit)) break
    if (accepts(entry.phrase)) chosen.push(entry.phrase)
  }
  return chosen
}

function countSharedTerms(phrase: string, terms: ReadonlySet<string>): number {
  return terms.size === 0 ? 0 : extractTerms(phrase, TERMS_COMPARED).filter((term) => terms.has(term)).length
}
