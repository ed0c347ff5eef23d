import { editDistance } from '../hangul/words.ts'

/** Lower-case Latin words of the user, with how often they were written. */
export type Vocabulary = ReadonlyMap<string, number>

/** How often the user must have written a word before others count as slips of it. */
const WELL_KNOWN_COUNT = 3

export function buildVocabulary(texts: readonly { text: string; count: number }[]): Map<string, number> {
  const vocabulary = new Map<string, number>()
  for (const { text, count } of texts) {
    for (const [word] of text.toLowerCase().matchAll(/[a-z]{3,}/g)) {
      vocabulary.set(word, (vocabulary.get(word) ?? 0) + Math.max(count, 1))
    }
  }
  return vocabulary
}

/** The user's own word in which a letter was left out or two were swapped; null when two are as likely. */
export function fixByVocabulary(word: string, vocabulary: Vocabulary): string | null {
  if (!/^[a-z]{5,}$/.test(word) || vocabulary.has(word)) return null
  let best: string | null = null
  let highest = 0
  for (const [entry, count] of vocabulary) {
    if (count < WELL_KNOWN_COUNT || count < highest || !isSlipOf(entry, word)) continue
    best = count === highest ? null : entry
    highest = count
  }
  return best
}

/** Names and other forms of a word have more letters, or others, and mostly another end. */
function isSlipOf(entry: string, word: string): boolean {
  if (entry.charAt(0) !== word.charAt(0) || entry.at(-1) !== word.at(-1) || editDistance(entry, word) !== 1)
    return false
  return entry.length > word.length || sortedLetters(entry) === sortedLetters(word)
}

const sortedLetters = (word: string) => Array.from(word).sort().join('')
