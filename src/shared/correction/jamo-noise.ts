import { HANGUL_SYLLABLE, LOOSE_JAMO } from '../hangul/jamo.ts'
import { tokenizeWords, type WordToken } from '../hangul/words.ts'
import { isCommonEnglishWord } from './english-lexicon.ts'
import { LOOSE_JAMO_TWO_LETTER_ENGLISH } from './english-readings.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import { isCommonHangulSyllable } from './korean-words.ts'
import { typoRegionStart } from './text-surroundings.ts'
import type { TypoCorrection } from './typo-correction.ts'

const COMPAT_JAMO = /[\u3131-\u3163]/
const EMOTIVE_JAMO = /[ㅋㅎㅠㅜ]/
const CHAT_JAMO = /^[ㅋㅎㅠㅜㅇ]+$/

/** The words of the text that may be corrected, with offsets into the whole text. */
export function regionTokens(prefix: string): WordToken[] {
  const regionStart = typoRegionStart(prefix)
  return tokenizeWords(prefix.slice(regionStart)).map(({ text, start, end }) => ({
    text,
    start: start + regionStart,
    end: end + regionStart,
  }))
}

/** A word with loose jamo can't be ignored, for it is no word, unless it laughs or cries. */
export function isIgnored(word: string, ignoredWords: readonly string[] = []): boolean {
  if (ignoredWords.length === 0 || !mayBeIgnored(word)) return false
  const lower = word.toLowerCase()
  return ignoredWords.some((entry) => entry.toLowerCase() === lower)
}

export function mayBeIgnored(word: string): boolean {
  return !LOOSE_JAMO.test(word) || CHAT_JAMO.test(word)
}

export function isIntentionalJamoToken(word: string): boolean {
  return CHAT_JAMO.test(word) || ['ㅇㅋ', 'ㄱㅅ', 'ㅊㅋ', 'ㅅㄱ'].includes(word) || /^[가-힣]+[ㅋㅎㅠㅜ]+$/.test(word)
}

/** The next syllable has only just begun. */
export function isComposingTrailingConsonantAtEnd(region: string, { text, end }: WordToken): boolean {
  return end === region.length && !LOOSE_JAMO_TWO_LETTER_ENGLISH.has(text) && /^[가-힣]*[ㄱ-ㅎ]$/.test(text)
}

/** Stray jamo that a slip left between the syllables. */
export function detectJamoNoise(
  prefix: string,
  { ignoredWords }: { ignoredWords?: readonly string[] } = {},
): TypoCorrection[] {
  const corrections: TypoCorrection[] = []
  const tokens = regionTokens(prefix)
  for (const [index, token] of tokens.entries()) {
    if (isIgnored(token.text, ignoredWords)) continue
    const correction =
      token.text.length === 1 && COMPAT_JAMO.test(token.text)
        ? removeLoneJamo(prefix, token, tokens[index - 1])
        : removeJamoInside(prefix, token)
    if (correction) corrections.push(correction)
  }
  return corrections
}

function removeLoneJamo(prefix: string, token: WordToken, previous: WordToken | undefined): TypoCorrection | null {
  const { text, start } = token
  if (!previous || EMOTIVE_JAMO.test(text)) return null
  const isKorean = HANGUL_SYLLABLE.test(previous.text)
  const isEnglish = /^[A-Za-z']/.test(previous.text) || LOOSE_JAMO.test(previous.text)
  if (!isKorean && (!isEnglish || 'ㅑㅁㅇ'.includes(text))) return null
  const end = /[ \t]/.test(prefix.charAt(token.end)) ? token.end + 1 : token.end
  return { start, end, from: prefix.slice(start, end), to: '', source: 'jamo' }
}

function removeJamoInside(prefix: string, { text, start, end }: WordToken): TypoCorrection | null {
  if (!HANGUL_SYLLABLE.test(text)) return null
  const isJamo = (index: number) => COMPAT_JAMO.test(text.charAt(index))
  const isMeantAtEnd = (jamo: string) => EMOTIVE_JAMO.test(jamo) || (end === prefix.length && /[ㄱ-ㅎ]/.test(jamo))
  const to = Array.from({ length: text.length }, (_, index) => text.charAt(index))
    .filter((character, index) => {
      if (!isJamo(index) || isJamo(index - 1) || isJamo(index + 1)) return true
      return index === text.length - 1 && isMeantAtEnd(character)
    })
    .join('')
  return to !== text && HANGUL_SYLLABLE.test(to) ? { start, end, from: text, to, source: 'jamo' } : null
}

/** Whether the text looks wrong enough to take more time over it. */
export function hasSuspiciousTypo(region: string): boolean {
  const isNoise = detectJamoNoise(region).some(
    ({ from, to, end }) => to !== '' || /[ \t]$/.test(from) || end < region.length,
  )
  return isNoise || tokenizeWords(region).some((token) => isSuspicious(region, token))
}

function isSuspicious(region: string, token: WordToken): boolean {
  const { text } = token
  if (isComposingTrailingConsonantAtEnd(region, token)) return false
  if (LOOSE_JAMO.test(text) && !isIntentionalJamoToken(text)) return true
  if (Array.from(text.matchAll(/[가-힣]/g)).some(([syllable]) => !isCommonHangulSyllable(syllable))) return true
  return /^[a-z]{4,}$/.test(text) && !isCommonEnglishWord(text) && !COMMON_TECH_ACRONYMS.has(text)
}
