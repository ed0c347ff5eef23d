import { looksUnpronounceableLatin } from './english-lexicon.ts'
import { detectLatinTypedHangul } from './korean-in-english-mode.ts'
import type { LayoutReading } from './layout-reading.ts'
import type { WordKnowledge } from './word-knowledge.ts'

/** Many programs, and people, begin a sentence with a capital: then it was no Shift for a Korean letter. */
export function readSentenceStart(word: string, words: WordKnowledge): LayoutReading | null {
  const asTyped = detectLatinTypedHangul(word, words)
  if (!/^[A-Z][a-z]/.test(word) || (asTyped && words.isWholeKorean(asTyped.text))) return asTyped
  const plain = detectLatinTypedHangul(word.charAt(0).toLowerCase() + word.slice(1), words)
  if (!plain || !words.isKorean(plain.text)) return asTyped
  // "Thsu" is rather a name than 소녀.
  const isMaybeName = words.isLatin(word) || (plain.text.length < 3 && !looksUnpronounceableLatin(word))
  return isMaybeName ? { text: plain.text, certainty: 'among-slips' } : plain
}
