import { looksUnpronounceableLatin } from './english-lexicon.ts'
import { detectLatinTypedHangul } from './korean-in-english-mode.ts'
import type { LayoutReading } from './layout-reading.ts'
import type { WordKnowledge } from './word-knowledge.ts'

/** Begin sentences more often than the words without the double consonant, such as 도, 곡 and 대. */
const USUALLY_DOUBLED =
  /^(?:또|꼭|때(?:$|[가는도를문로마])|까지(?!고)|까먹|빨[간라래리]|빠르|빠른|뿐|뿌리|따라|따로|따르면|떠나|떨어|똑같|땀|땅|떡|딸|쌀|뼈|꽤|쓰는|써|쓴|쓸)/

/** Many programs, and people, begin a sentence with a capital: then it was no Shift for a Korean letter. */
export function readSentenceStart(word: string, words: WordKnowledge): LayoutReading | null {
  const asTyped = detectLatinTypedHangul(word, words)
  if (!/^[A-Z][a-z]/.test(word) || (asTyped && USUALLY_DOUBLED.test(asTyped.text) && words.isKorean(asTyped.text)))
    return asTyped
  const plain = detectLatinTypedHangul(word.charAt(0).toLowerCase() + word.slice(1), words)
  if (!plain || !words.isKorean(plain.text)) return asTyped
  // "Thsu" is rather a name than 소녀.
  const isMaybeName = words.isLatin(word) || (plain.text.length < 3 && !looksUnpronounceableLatin(word))
  return isMaybeName ? { text: plain.text, certainty: 'among-slips' } : plain
}
