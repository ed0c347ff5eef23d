import { HANGUL_ANY } from '../hangul/jamo.ts'
import { isIntentionalJamoToken } from './jamo-noise.ts'
import type { WordKnowledge } from './word-knowledge.ts'

/** Whatever proposes a correction: it stands only for what is no word, and only when it makes words of it. */
export function mayReplace(from: string, to: string, words: WordKnowledge): boolean {
  return !isWritten(from, words) && to.split(' ').every((word) => isWritten(word, words))
}

/** In any language that the person may be writing. */
export function isWritten(word: string, words: WordKnowledge): boolean {
  if (!HANGUL_ANY.test(word)) return words.isLatin(word)
  const [, latin = '', hangul = ''] = /^([A-Za-z']*)(.+)$/.exec(word) ?? []
  return (latin === '' || words.isLatin(latin)) && (isIntentionalJamoToken(hangul) || words.isKorean(hangul))
}
