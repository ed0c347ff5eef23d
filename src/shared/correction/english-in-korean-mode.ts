import { isAllValidSyllables, LOOSE_JAMO, splitSyllable } from '../hangul/jamo.ts'
import { hangulToLatin } from '../hangul/two-set-keyboard.ts'
import type { ScriptCounts } from '../hangul/words.ts'
import { isDictionaryEnglish, isEnglishWithApostrophe } from './english-dictionary.ts'
import { findAdjacentTransposedEnglishWord, findFuzzyEnglishForLooseJamo } from './english-keys-repair.ts'
import {
  createMixedWordHelpers,
  isCommonEnglishWord,
  looksPronounceableLatin,
  type Vocabulary,
} from './english-lexicon.ts'
import {
  CAPITALISED_ENGLISH,
  CONTEXTUAL_SYLLABLE_ENGLISH,
  ENGLISH_CLAUSE_SINGLE_SYLLABLE,
  ENGLISH_PHRASES,
  LOOSE_JAMO_TWO_LETTER_ENGLISH,
  NON_KOREAN_NOUN_ACRONYM_STEMS,
  PHRASE_SYLLABLE_ENGLISH,
  readMeaninglessSyllables,
  STANDALONE_SYLLABLE_ENGLISH,
  SURROUNDED_SINGLE_SYLLABLE_ENGLISH,
  TO_FOLLOWING_ENGLISH_WORDS,
} from './english-readings.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import { readParticle } from './key-reading.ts'
import { CORE_KOREAN_WORDS, isCommonHangulSyllable, KOREAN_WORDS_LIKE_ACRONYMS } from './korean-words.ts'
import { fixKnownMisspelling, resolveContraction, resolveExactOrKnownEnglish } from './misspellings.ts'
import { splitMixedWord } from './mixed-words.ts'
import { finalSoundOfAcronym, finalSoundOfHangul, PARTICLE_KEYS, particleAgrees } from './particles.ts'

export interface HangulWordSurroundings {
  afterKoreanWord?: boolean
  afterEnglishWord?: boolean
  /** As it reads with its correction. */
  previousWord?: string
  /** How the next word reads in English, in lower case, when it does. */
  nextEnglishWord?: string | null
  /** Enough where the next word itself isn't known. */
  nextIsEnglish?: boolean
  hasWordBoundaryAfter?: boolean
  vocabulary?: Vocabulary
}

/** Laughter, tears and the like. */
const CHAT_JAMO = /^[ㅋㅎㅠㅜㅇ]+$/
/** Initials of whole phrases whose keys are English words as well. */
const CHAT_ABBREVIATIONS = 'ㅁㅊㄷ ㅎㄷㄷ ㅎㄷㄷㄷ ㅈㅁㅌ ㅇㅈㄹ ㅈㄱㄴ ㄹㅈㄷ ㅇㄱㄹㅇ'.split(' ')
const ENGLISH_SHARE = 0.8

const isLetters = (text: string, least: number) => text.length >= least && /^[A-Za-z]+$/.test(text)
const isAllCommon = (text: string) => isAllValidSyllables(text, isCommonHangulSyllable)
const isAcronym = (keys: string) => COMMON_TECH_ACRONYMS.has(keys.toLowerCase())
const hasCapital = (keys: string) => /[A-Z]/.test(keys)
const resolveOrRepair = (keys: string, resolve: (keys: string) => string | null) =>
  resolve(keys) ?? findFuzzyEnglishForLooseJamo(keys)

/**
 * What was meant by a word typed in Korean mode, when that was English; null when it stays.
 * The order of the tests decides.
 */
export function detectHangulTypedLatin(
  word: string,
  context: ScriptCounts,
  options: HangulWordSurroundings = {},
): string | null {
  const [, latin = '', hangul = ''] = /^([A-Za-z][A-Za-z']*)([가-힣\u3131-\u318e]+)$/.exec(word) ?? []
  if (latin && LOOSE_JAMO.test(hangul)) return joinLatinAndJamo(latin, hangulToLatin(hangul))
  if (latin.length >= 2 && !latin.includes("'")) {
    const english = STANDALONE_SYLLABLE_ENGLISH.get(hangul) ?? CONTEXTUAL_SYLLABLE_ENGLISH.get(hangul)
    return english && isCommonEnglishWord(latin) ? `${latin} ${english}` : null
  }
  if (!/[가-힣\u3131-\u318e]/.test(word) || !/^[가-힣\u3131-\u318e'\u2019]+$/.test(word)) return null

  const listed = readListedWord(word, context, options)
  if (listed) return listed
  const [, jamo = '', particle = ''] = /^([ㄱ-ㅎ])([가는은를을])$/.exec(word) ?? []
  if (jamo && !CHAT_JAMO.test(jamo) && hangulToLatin(jamo).length === 1) return hangulToLatin(jamo) + particle
  if (CHAT_JAMO.test(word) || /^[ㄱ-ㅎ]{1,2}$/.test(word)) return null
  if (CHAT_ABBREVIATIONS.includes(word) || /^([\u3131-\u3163])\1+$/.test(word) || isDrawnOut(word)) return null
  if (CORE_KOREAN_WORDS.has(word) || KOREAN_WORDS_LIKE_ACRONYMS.has(word)) return null

  const keys = hangulToLatin(word).replaceAll('\u2019', "'")
  if (keys.length < 3 || !/^[A-Za-z']+$/.test(keys)) return null
  if (keys.includes("'")) return readContraction(word, keys)

  const isLoose = LOOSE_JAMO.test(word)
  const answer = isLoose ? readLooseJamo(word, keys, context, options) : readSyllablesWithParticle(word)
  if (answer) return answer
  const isKnown = isDictionaryEnglish(keys)
  const isCommon = !isLoose && isAllCommon(word)
  if (!isLoose && !isCommon && isKnown) return keys
  const isAmongEnglish = context.latin >= 6 && context.latin / (context.latin + context.hangul) >= ENGLISH_SHARE
  return isAmongEnglish && !isCommon && (isKnown || looksPronounceableLatin(keys)) ? keys : null
}

/** 야ㅑㅑ is 야 said at length, but 미ㅣ is "all" and ㅑㅜㄴㅅ미ㅣ "install". */
function isDrawnOut(word: string): boolean {
  const [, syllable = '', vowel] = /^[ㅋㅎㅠㅜㅇ가-힣]*([가-힣])([ㅏ-ㅣ])\2*$/.exec(word) ?? []
  if (vowel === undefined || splitSyllable(syllable)?.[1] !== vowel || splitSyllable(syllable)?.[2]) return false
  const keys = hangulToLatin(word)
  return !(keys.length > 3 ? isDictionaryEnglish(keys) : isCommonEnglishWord(keys))
}

function joinLatinAndJamo(latin: string, keys: string): string | null {
  const joined = latin + keys
  const areWords = isLetters(keys, 1) && isCommonEnglishWord(latin) && isCommonEnglishWord(keys)
  return resolveOrRepair(joined, resolveExactOrKnownEnglish) ?? (areWords ? joined : null)
}

/** Words that read as English by themselves, or only beside English. */
function readListedWord(word: string, { latin, hangul }: ScriptCounts, options: HangulWordSurroundings): string | null {
  const { afterKoreanWord = false, afterEnglishWord = false, hasWordBoundaryAfter = false } = options
  const next = options.nextEnglishWord ?? (options.nextIsEnglish ? '' : null)
  const isBetweenEnglish = afterEnglishWord && next !== null
  const certain =
    LOOSE_JAMO_TWO_LETTER_ENGLISH.get(word) ?? STANDALONE_SYLLABLE_ENGLISH.get(word) ?? CAPITALISED_ENGLISH.get(word)
  if (certain) return certain
  if (word === 'ㅑ' && (hasWordBoundaryAfter || afterEnglishWord || next !== null || latin >= 1)) return 'I'
  if (word === 'ㅁ' && isBetweenEnglish) return 'a'
  if (word === '쌔' && next !== null && !afterKoreanWord) return 'To'
  if (word === '츤' && hasWordBoundaryAfter) return 'CMS'

  const contextual = CONTEXTUAL_SYLLABLE_ENGLISH.get(word)
  if (contextual && (afterEnglishWord || next !== null || latin >= 3)) return contextual
  const isBesideEnglish = afterEnglishWord || (next !== null && !afterKoreanWord)
  const meaningless = isBesideEnglish ? readMeaninglessSyllables(word) : null
  if (meaningless) return meaningless
  const clause = ENGLISH_CLAUSE_SINGLE_SYLLABLE.get(word)
  const continuesClause = afterEnglishWord && (hasWordBoundaryAfter || next !== null || latin >= 3)
  const beginsClause = next !== null && !afterKoreanWord && latin >= 4 && latin > 2 * hangul
  const precedesVerb = word === '새' && next !== null && TO_FOLLOWING_ENGLISH_WORDS.has(next)
  const precedesObject = word === '애' && next !== null && ['this', 'that', 'it', 'not', 'you'].includes(next)
  const isBeforeEnglish = !afterKoreanWord && (precedesVerb || precedesObject)
  if (clause && (continuesClause || beginsClause || isBeforeEnglish)) return clause
  const surrounded = clause ?? SURROUNDED_SINGLE_SYLLABLE_ENGLISH.get(word)
  if (surrounded && isBetweenEnglish) return surrounded
  const english = surrounded ?? PHRASE_SYLLABLE_ENGLISH.get(word)
  if (!english || afterKoreanWord) return null
  const previous = options.previousWord?.toLowerCase()
  const isPhrase = ENGLISH_PHRASES.has(`${english} ${next}`) || ENGLISH_PHRASES.has(`${previous} ${english}`)
  const isArticle = english === 'an' && /^(?:[aeio]|u(?!ni|s)|hour|honest)/.test(next ?? '')
  return isPhrase || isArticle ? english : null
}

function readContraction(word: string, keys: string): string | null {
  const whole = resolveOrRepair(keys, resolveContraction)
  if (whole) return whole
  if (isEnglishWithApostrophe(keys)) return keys
  const [, english = '', particle = ''] =
    /^([가-힣\u3131-\u318e]+'\u2019?[가-힣\u3131-\u318e]+?)([가-힣]+)$/.exec(word) ?? []
  if (!PARTICLE_KEYS.has(hangulToLatin(particle))) return null
  const resolved = resolveOrRepair(hangulToLatin(english).replaceAll('\u2019', "'"), resolveContraction)
  return resolved && resolved + particle
}

function readLooseJamo(
  word: string,
  keys: string,
  context: ScriptCounts,
  options: HangulWordSurroundings,
): string | null {
  if (isAcronym(keys) && hasCapital(keys)) return keys.toUpperCase()
  if (isDictionaryEnglish(keys)) return keys
  const misspelled = fixKnownMisspelling(keys)
  if (misspelled) return misspelled
  if (isAcronym(keys)) return keys.toLowerCase()
  return (
    findAdjacentTransposedEnglishWord(keys) ??
    readEnglishBeforeKorean(word) ??
    readEnglishAfterKorean(word, context, options) ??
    readMixedKeys(keys, options.vocabulary) ??
    readSwappedStem(keys) ??
    findFuzzyEnglishForLooseJamo(keys)
  )
}

function readEnglishBeforeKorean(word: string): string | null {
  const [, typed = '', suffix = ''] = /^(.*[\u3131-\u318e])([가-힣]+)$/.exec(word) ?? []
  if (!suffix) return null
  const stem = hangulToLatin(typed)
  const suffixKeys = hangulToLatin(suffix)
  const isParticle = PARTICLE_KEYS.has(suffixKeys)
  const isStemWord = isLetters(stem, 2) && isCommonEnglishWord(stem)

  if (isStemWord && !isParticle && !CORE_KOREAN_WORDS.has(suffix)) {
    const isWord = isLetters(suffixKeys, 4) && isCommonEnglishWord(suffixKeys)
    const second =
      STANDALONE_SYLLABLE_ENGLISH.get(suffix) ?? CONTEXTUAL_SYLLABLE_ENGLISH.get(suffix) ?? (isWord ? suffixKeys : null)
    if (second) return `${stem} ${second}`
  }
  if (!isLetters(stem, 2) || !(isParticle || isAllCommon(suffix))) return null
  if (isAcronym(stem)) {
    const isSmall = !hasCapital(stem) && isParticle && stem.length > 4
    return (isSmall ? stem.toLowerCase() : stem.toUpperCase()) + suffix
  }
  if (stem.length >= 3 && isDictionaryEnglish(stem)) return stem + suffix
  const repaired = findAdjacentTransposedEnglishWord(stem) ?? findFuzzyEnglishForLooseJamo(stem)
  if (repaired) return repaired + suffix
  const isJamoAcronym = isParticle && /^[\u3131-\u318e]{2,4}$/.test(typed) && !CHAT_JAMO.test(typed) && stem.length <= 4
  return isJamoAcronym && particleAgrees(suffix, finalSoundOfAcronym(stem)) !== false
    ? stem.toUpperCase() + suffix
    : null
}

function readEnglishAfterKorean(word: string, context: ScriptCounts, options: HangulWordSurroundings): string | null {
  const [, korean = '', rest = ''] = /^([가-힣]{1,6})([\u3131-\u318e].*)$/.exec(word) ?? []
  if (!isAllCommon(korean)) return null
  // 녀ㅠ약ㄷㅊ새교 is one English word: English around it is no reason to tear it apart.
  const around = looksPronounceableLatin(hangulToLatin(word)) ? { hangul: 0, latin: 0 } : context
  const english = LOOSE_JAMO_TWO_LETTER_ENGLISH.get(rest) ?? detectHangulTypedLatin(rest, around, options)
  return english && korean + english
}

function readMixedKeys(keys: string, vocabulary?: Vocabulary): string | null {
  const split = splitMixedWord(keys, createMixedWordHelpers(vocabulary))
  return split && /^[A-Za-z]{2,}[가-힣]+$/.test(split) ? split : null
}

function readSwappedStem(keys: string): string | null {
  for (let length = keys.length - 2; length >= 4; length -= 1) {
    const particle = readParticle(keys.slice(length))
    const stem = particle && findAdjacentTransposedEnglishWord(keys.slice(0, length))
    if (stem) return stem + particle
  }
  return null
}

/** A particle that doesn't fit the syllables before it shows that those were meant as English. */
function readSyllablesWithParticle(word: string): string | null {
  for (let length = 1; length < word.length; length += 1) {
    const [stem, particle] = [word.slice(0, length), word.slice(length)]
    if (!PARTICLE_KEYS.has(hangulToLatin(particle))) continue
    const certain = NON_KOREAN_NOUN_ACRONYM_STEMS.get(stem) ?? STANDALONE_SYLLABLE_ENGLISH.get(stem)
    if (certain) return certain + particle
    const keys = hangulToLatin(stem)
    const isRare = !isAllCommon(stem)
    if (isAcronymBeforeParticle(stem, keys, particle, isRare) || (isRare && isAcronym(keys))) {
      return keys.toUpperCase() + particle
    }
    if (isRare && keys.length >= 3 && isCommonEnglishWord(keys)) return keys + particle
  }
  return null
}

function isAcronymBeforeParticle(stem: string, keys: string, particle: string, isRare: boolean): boolean {
  const sound = finalSoundOfHangul(stem)
  if (!sound || particleAgrees(particle, sound) !== false || keys.length < 2 || keys.length > 4) return false
  if (hasCapital(keys) && keys.length === 2 && sound === 'vowel') return true
  const isShort = stem.length === 1 && keys.length === 3 && ['를', '가', '와'].includes(particle)
  return (
    particleAgrees(particle, finalSoundOfAcronym(keys)) === true &&
    (isAcronym(keys) || hasCapital(keys) || isRare || isShort)
  )
}
