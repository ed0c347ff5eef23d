import { HANGUL_SYLLABLE, LOOSE_JAMO, splitSyllable } from '../hangul/jamo.ts'

/** Laughter, tears and the like. */
const CHAT_JAMO = /^[ㅋㅎㅠㅜㅇ]+$/
const EMOTIVE_JAMO = /[ㅋㅎㅠㅜ]/

export function isChatJamo(word: string): boolean {
  return CHAT_JAMO.test(word)
}

/** A word with loose jamo can't be ignored, for it is no word, unless it laughs or cries. */
export function isIgnored(word: string, ignoredWords: readonly string[] = []): boolean {
  if (ignoredWords.length === 0 || !mayBeIgnored(word)) return false
  const lower = word.toLowerCase()
  return ignoredWords.some((entry) => entry.toLowerCase() === lower)
}

export function mayBeIgnored(word: string): boolean {
  return !LOOSE_JAMO.test(word) || isChatJamo(word)
}

/** Laughter also behind a word, initials such as ㅇㅋ and ㅈㅅ합니다, and vowels that are held: 야ㅑㅑ. */
export function isIntentionalJamoToken(word: string): boolean {
  return isChatJamo(word) || /^[ㄱ-ㅎ]+[가-힣]*$/.test(word) || /^[가-힣]+[ㅋㅎㅠㅜㅇ]+$/.test(word) || isDrawnOut(word)
}

export function isDrawnOut(word: string): boolean {
  const [, syllable = '', held] = /^[ㅋㅎㅠㅜㅇ가-힣]*([가-힣])([ㅏ-ㅣ])\2*$/.exec(word) ?? []
  const [, vowel, final] = splitSyllable(syllable) ?? []
  return held !== undefined && held === vowel && final === ''
}

/** The word without jamo that a slip left between its syllables; null when there are none. */
export function detectJamoNoise(word: string): string | null {
  if (!HANGUL_SYLLABLE.test(word) || isIntentionalJamoToken(word)) return null
  // Without its ending 요, of which the first key was missed, a sentence would be rude.
  if (/[가-힣]ㅛ$/.test(word)) return `${word.slice(0, -1)}요`
  const isJamo = (index: number) => /[\u3131-\u3163]/.test(word.charAt(index))
  const clean = Array.from({ length: word.length }, (_, index) => word.charAt(index))
    .filter((character, index) => {
      if (!isJamo(index) || isJamo(index - 1) || isJamo(index + 1)) return true
      return index === word.length - 1 && EMOTIVE_JAMO.test(character)
    })
    .join('')
  return clean === word || clean.length < 2 ? null : clean
}
