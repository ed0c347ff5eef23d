import { isAllValidSyllables } from '../hangul/jamo.ts'
import { isKnownEnglishOrUserWord, type MixedWordHelpers } from './english-lexicon.ts'
import { readCleanly, readParticle } from './key-reading.ts'
import { CORE_KOREAN_WORDS } from './korean-words.ts'
import { isNaturalLingeringShiftInitialSyllable, normalizeLingeringShift } from './lingering-shift.ts'
import { finalSoundOfAcronym, finalSoundOfEnglishWord, particleAgrees } from './particles.ts'

const LONGEST_STEM = 24
const MIXED_CASE_NAME = /^(?:[A-Z][a-z]+|[a-z]+)[A-Z][A-Za-z]*$/

interface Reading {
  word: string
  helpers: MixedWordHelpers
  isKnown(word: string): boolean
  /** Null when a capital of the word isn't a late Shift. */
  normalized: string | null
  hangul: string
  complete: boolean
  /** The whole word is Korean. */
  readsAsKorean: boolean
}

/**
 * Splits a word typed in English mode into the English that was meant and the Korean that was meant.
 * Null when it isn't such a mixture. The order of the tests decides.
 */
export function splitMixedWord(word: string, helpers: MixedWordHelpers): string | null {
  if (!/^[A-Za-z0-9]{3,}$/.test(word)) return null
  const [, digits = '', letters = ''] = /^(\d*)([A-Za-z]*)$/.exec(word) ?? []
  if (digits || !letters) {
    const hangul = digits && letters.length >= 4 ? readCleanly(letters, 2) : null
    return hangul && digits + hangul
  }
  const isKnown = (text: string) => isKnownEnglishOrUserWord(text, helpers)
  if (isKnown(word)) return null

  const normalized = normalizeLingeringShift(word)
  const { text: hangul, complete } = helpers.latinToHangul(normalized ?? word)
  const isClean = normalized !== null && complete && isAllValidSyllables(hangul, helpers.isKnownKoreanSyllable)
  const readsAsKorean = isClean || (normalized !== null && complete && CORE_KOREAN_WORDS.has(hangul))
  const reading: Reading = { word, helpers, isKnown, normalized, hangul, complete, readsAsKorean }

  const [, pair = '', pairTail = ''] = /^([A-Z]{2})([a-z]+)$/.exec(word) ?? []
  const pairParticle = readParticle(pairTail)
  if (pairParticle) {
    const agrees = particleAgrees(pairParticle, normalized === null ? finalSoundOfAcronym(pair) : 'vowel')
    if (normalized !== null) return agrees === false ? pair + pairParticle : null
    if (agrees !== false) return pair + pairParticle
  }
  if (isClean && isNaturalLingeringShiftInitialSyllable(hangul)) return null
  return (
    splitAcronym(word) ??
    splitStemAndParticle(reading) ??
    splitLetterAndParticle(reading) ??
    splitCapitalisedEnglish(reading) ??
    splitEnglishBeforeKorean(reading) ??
    splitKoreanBeforeEnglish(reading)
  )
}

function splitAcronym(word: string): string | null {
  const [, acronym = '', tail = ''] = /^([A-Z]{2,})([a-z]+)$/.exec(word) ?? []
  const particle = readParticle(tail)
  if (particle && particleAgrees(particle, finalSoundOfAcronym(acronym)) !== false) return acronym + particle
  const hangul = tail.length >= 3 ? readCleanly(tail, 2) : null
  return hangul && acronym + hangul
}

function splitStemAndParticle({ word, helpers, isKnown, hangul, complete }: Reading): string | null {
  const isLowerCase = word === word.toLowerCase()
  const isCore = CORE_KOREAN_WORDS.has(hangul)
  for (let length = Math.min(word.length - 2, LONGEST_STEM); length >= 2; length -= 1) {
    const particle = readParticle(word.slice(length))
    const stem = word.slice(0, length)
    if (!particle || !isKnown(stem)) continue
    const mayBeKorean = isCore || (length <= 3 && isAllValidSyllables(hangul, helpers.isFrequentKoreanSyllable))
    if (!(isLowerCase && complete && mayBeKorean)) return stem + particle
  }
  return null
}

function splitLetterAndParticle({ word, complete }: Reading): string | null {
  if (word.length > 7 || complete || /^[a-z](?:eh|sk)$/.test(word)) return null
  const letter = word.charAt(0)
  const particle = readParticle(word.slice(1))
  return particle && particleAgrees(particle, finalSoundOfAcronym(letter)) !== false ? letter + particle : null
}

function splitCapitalisedEnglish({ word, isKnown, normalized, complete }: Reading): string | null {
  if (word === word.toLowerCase() || (normalized !== null && complete)) return null
  for (let length = word.length - 4; length >= 3; length -= 1) {
    const english = word.slice(0, length)
    const rest = word.slice(length)
    if (!/^[a-z]+$/.test(rest) || !(isKnown(english) || MIXED_CASE_NAME.test(english))) continue
    const hangul = readCleanly(rest, 2)
    if (hangul) return english + hangul
  }
  return null
}

function splitEnglishBeforeKorean({ word, helpers, isKnown, readsAsKorean }: Reading): string | null {
  if (word !== word.toLowerCase() || readsAsKorean) return null
  for (let length = word.length - 4; length >= 4; length -= 1) {
    if (!isKnown(word.slice(0, length))) continue
    const { text, complete } = helpers.latinToHangul(word.slice(length))
    const isKorean = CORE_KOREAN_WORDS.has(text) || isAllValidSyllables(text, helpers.isFrequentKoreanSyllable)
    if (complete && text.length >= 2 && isKorean) return word.slice(0, length) + text
  }
  return null
}

function splitKoreanBeforeEnglish({ word, isKnown, readsAsKorean }: Reading): string | null {
  if (word !== word.toLowerCase() || readsAsKorean || word.length < 8) return null
  for (let length = 4; length <= word.length - 4; length += 1) {
    const hangul = readCleanly(word.slice(0, length), 2)
    if (!hangul) continue
    const rest = word.slice(length)
    if (isKnown(rest)) return hangul + rest
    for (let middle = rest.length - 2; middle >= 4; middle -= 1) {
      const particle = readParticle(rest.slice(middle))
      const english = rest.slice(0, middle)
      if (particle && isKnown(english) && particleAgrees(particle, finalSoundOfEnglishWord(english)) !== false) {
        return hangul + english + particle
      }
    }
  }
  return null
}
