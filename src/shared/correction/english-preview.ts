import { isAllValidSyllables } from '../hangul/jamo.ts'
import { hangulToLatin } from '../hangul/two-set-keyboard.ts'
import { isDictionaryEnglish, isEnglishWithApostrophe } from './english-dictionary.ts'
import { findFuzzyEnglishForLooseJamo } from './english-keys-repair.ts'
import {
  CAPITALISED_ENGLISH,
  CONTEXTUAL_SYLLABLE_ENGLISH,
  ENGLISH_CLAUSE_SINGLE_SYLLABLE,
  LOOSE_JAMO_TWO_LETTER_ENGLISH,
  readMeaninglessSyllables,
  STANDALONE_SYLLABLE_ENGLISH,
} from './english-readings.ts'
import { isCommonHangulSyllable } from './korean-words.ts'
import { fixKnownMisspelling, resolveContraction } from './misspellings.ts'

const READINGS = [
  CAPITALISED_ENGLISH,
  LOOSE_JAMO_TWO_LETTER_ENGLISH,
  STANDALONE_SYLLABLE_ENGLISH,
  CONTEXTUAL_SYLLABLE_ENGLISH,
  ENGLISH_CLAUSE_SINGLE_SYLLABLE,
]

/** How a word will read in English, in lower case, once it is its turn to be corrected. */
export function resolveTokenAsEnglishPreview(text: string): string | null {
  return readAsEnglish(text)?.toLowerCase() ?? null
}

function readAsEnglish(text: string): string | null {
  if (/^[A-Za-z']{2,}$/.test(text)) {
    const latin = resolveContraction(text) ?? (isDictionaryEnglish(text) ? text : null)
    if (latin) return latin
  }
  for (const readings of READINGS) {
    const listed = readings.get(text)
    if (listed) return listed
  }
  const meaningless = readMeaninglessSyllables(text)
  if (meaningless) return meaningless
  const keys = hangulToLatin(text).replaceAll('\u2019', "'")
  if (/[\u3131-\u318e]/.test(text)) {
    if (keys.includes("'")) {
      return resolveContraction(keys) ?? (isEnglishWithApostrophe(keys) ? keys : findFuzzyEnglishForLooseJamo(keys))
    }
    if (!/^[A-Za-z]{3,}$/.test(keys)) return null
    return isDictionaryEnglish(keys) ? keys : (fixKnownMisspelling(keys) ?? findFuzzyEnglishForLooseJamo(keys))
  }
  const isRare = /^[가-힣]+$/.test(text) && !isAllValidSyllables(text, isCommonHangulSyllable)
  return isRare && /^[A-Za-z]{3,}$/.test(keys) && isDictionaryEnglish(keys) ? keys : null
}
