import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import type { ScriptCounts } from '../hangul/words.ts'
import { isWrittenEnglish } from './english-dictionary.ts'
import {
  createMixedWordHelpers,
  isCommonEnglishWord,
  isUserWord,
  looksUnpronounceableLatin,
  type Vocabulary,
} from './english-lexicon.ts'
import { readCleanly, readParticle } from './key-reading.ts'
import { CORE_KOREAN_WORDS, SHORT_KOREAN_WORDS } from './korean-words.ts'
import { normalizeLingeringShift } from './lingering-shift.ts'
import { splitMixedWord } from './mixed-words.ts'
import { KOREAN_COUNTER_KEYS, PARTICLE_KEYS } from './particles.ts'
import { wordPairs } from './word-list.ts'

export interface LatinWordSurroundings {
  /** The word before holds a Hangul syllable, perhaps only since it was corrected. */
  afterKoreanWord?: boolean
  /** The word after it was typed in English mode as well, and is Korean. */
  beforeKoreanWord?: boolean
  /** The word stands where a particle alone makes sense. */
  allowSingleSyllable?: boolean
  vocabulary?: Vocabulary
}

/** So many Latin letters around, and no Hangul, are an English text. */
const ENGLISH_TEXT_LETTERS = 6

/** Single syllables whose keys mean nothing in English. */
const CERTAIN_SYLLABLES: readonly string[] = ['wkf', 'dho', 'anj', 'Tmf']

/** English words, codes and commands that nobody writes into a text without any other Latin letter. */
const KOREAN_IN_KOREAN_TEXT = wordPairs('go=해 to=새 en=두 rm=그 god=행 so=내 ahem=모드 Eh=또')
/** Before Korean as likely what they say: "go 언어", "sms 보냈어". */
const ENGLISH_BEFORE_KOREAN: readonly string[] = ['go', 'sms', 'dms']

/** What was meant by a word typed in English mode, when that was Korean; null when it stays. */
export function detectLatinTypedHangul(
  word: string,
  context: ScriptCounts,
  options: LatinWordSurroundings = {},
): string | null {
  const { afterKoreanWord = false, vocabulary } = options
  const isAmongKorean = context.hangul > 0 || afterKoreanWord
  if (word.length < 2) return null
  if (/^([zgbn])\1{1,7}$/.test(word)) return word.length >= 3 || isAmongKorean ? latinToHangul(word).text : null

  const [, digits = '', letters = ''] = /^(\d+)([A-Za-z]+)$/.exec(word) ?? []
  if (digits) {
    const counter = isAmongKorean ? KOREAN_COUNTER_KEYS.get(letters) : undefined
    return counter ? digits + counter : splitMixedWord(word, createMixedWordHelpers(vocabulary))
  }
  const [, begun = '', latin = ''] = /^([가-힣]+)([A-Za-z]+)$/.exec(word) ?? []
  if (begun) return continueHangul(begun, latin, vocabulary)
  const [, before = '', hangul = '', after = ''] = /^([A-Za-z]+)([가-힣]+)([A-Za-z]+)$/.exec(word) ?? []
  if (hangul) {
    const split = splitMixedWord(before + hangulToLatin(hangul) + after, createMixedWordHelpers(vocabulary))
    return split === word ? null : split
  }

  if (!/^[A-Za-z]+$/.test(word) || word === word.toUpperCase()) return null
  const beforeKoreanWord = options.beforeKoreanWord && !ENGLISH_BEFORE_KOREAN.includes(word)
  const isBesideKorean = (afterKoreanWord && context.latin === 0) || beforeKoreanWord
  const amongKorean = isBesideKorean ? KOREAN_IN_KOREAN_TEXT.get(word) : undefined
  if (amongKorean) return amongKorean
  const isFrequentKorean = PARTICLE_KEYS.has(word) || CORE_KOREAN_WORDS.has(latinToHangul(word).text)
  if (!isFrequentKorean && isWrittenEnglish(word)) return null
  const split = splitMixedWord(word, createMixedWordHelpers(vocabulary))
  if (!isFrequentKorean && !isAmongKorean && !beforeKoreanWord && /^[A-Z][a-z]+$/.test(word)) {
    // Far likelier names, such as Herodotus and Roth, than "Hero애션" and "깨소".
    const [tail = ''] = /[가-힣]+$/.exec(split ?? '') ?? []
    if (split) return PARTICLE_KEYS.has(hangulToLatin(tail)) ? split : null
    if (context.latin >= ENGLISH_TEXT_LETTERS) return null
  }
  if (split) return split
  if (isCommonEnglishWord(word) || isUserWord(word, vocabulary)) return null
  return readWholeWord(word, context, { ...options, beforeKoreanWord })
}

/** The keys after the last syllable may still belong to it. */
function continueHangul(begun: string, latin: string, vocabulary?: Vocabulary): string | null {
  if (latin === latin.toUpperCase() || isCommonEnglishWord(latin) || isUserWord(latin, vocabulary)) return null
  const keys = normalizeLingeringShift(latin)
  if (keys === null) return null
  const whole = readCleanly(hangulToLatin(begun) + keys)
  if (whole) return whole
  const particle = readParticle(keys)
  return particle && begun + particle
}

function readWholeWord(
  word: string,
  context: ScriptCounts,
  { afterKoreanWord = false, beforeKoreanWord = false, allowSingleSyllable = false }: LatinWordSurroundings,
): string | null {
  const keys = normalizeLingeringShift(word)
  const hangul = keys && readCleanly(keys)
  if (!keys || !hangul) return null
  const isKoreanContext =
    afterKoreanWord || beforeKoreanWord || context.hangul >= 2 || (context.hangul === 1 && context.latin === 0)
  const isCore = CORE_KOREAN_WORDS.has(hangul)
  if (hangul.length === 1) {
    if (CERTAIN_SYLLABLES.includes(keys)) return hangul
    if (isKoreanContext && SHORT_KOREAN_WORDS.has(hangul)) return hangul
    return (allowSingleSyllable || isKoreanContext) && (PARTICLE_KEYS.has(word) || isCore) ? hangul : null
  }
  if (hangul.length === 2) {
    const isRepeated = /^(..)\1$/.test(word) && context.hangul === 0 && context.latin > 0
    if (isRepeated) return null
    const isShifted = word !== word.toLowerCase()
    return isKoreanContext || isShifted || isCore || looksUnpronounceableLatin(word) ? hangul : null
  }
  return hangul
}
