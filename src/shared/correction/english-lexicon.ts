import { type HangulConversion, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { COMMON_ENGLISH_WORDS, EXTENDED_ENGLISH_STEMS } from './english-words.ts'
import { isCommonHangulSyllable } from './korean-words.ts'
import { wordPairs } from './word-list.ts'

/** Lower-case Latin words of the user, with how often they were written. */
export type Vocabulary = ReadonlyMap<string, number>

const PREFIXES = 'un re pre non sub over under out mis dis auto multi micro super inter hyper'.split(' ')

/** Behind some of them a final e of the stem is gone. */
const SUFFIXES: readonly (readonly [suffix: string, restoresE: boolean])[] = [
  ...['nesses', 'ness', 'fully', 'fulness', 'ful', 'lessly', 'lessness', 'less'].map(
    (suffix) => [suffix, false] as const,
  ),
  ...`ations ation itions ition tions tion sions sion ments ment ables able ably ibles ible ively ives ive ously ous
    ally als al ically ical ics ic izations ization izing ized izes ize ising ised ises ise ors or ists ist isms ism`
    .split(/\s+/)
    .map((suffix) => [suffix, true] as const),
]

/** For each letter of an American keyboard those around it, as a finger slips. */
const QWERTY_ADJACENT = wordPairs(`
  q=wa w=qeasd e=wsdr r=edft t=rfgy y=tghu u=yhji i=ujko o=iklp p=ol a=qwsxz s=qweadzx d=wersfxc f=ertdgcv
  g=rtyfhvb h=tyugjbn j=yuihknm k=uiojlm l=opk z=asx x=zsdc c=xdfv v=cfgb b=vghn n=bhjm m=njk
`)

export function hasEnglishLexiconStem(word: string): boolean {
  return COMMON_ENGLISH_WORDS.has(word) || EXTENDED_ENGLISH_STEMS.has(word)
}

/** Takes lower case. */
export function matchesInflectedOrDerivedEnglish(word: string): boolean {
  if (hasEnglishLexiconStem(word)) return true
  if (word.length < 4) return false
  return isInflected(word) || isDerived(word)
}

function isInflected(word: string): boolean {
  const without = (letters: number, ending = '') => hasEnglishLexiconStem(word.slice(0, -letters) + ending)
  const isLong = word.length >= 5
  const ends = (ending: string, ...stems: (() => boolean)[]) =>
    word.endsWith(ending) && stems.some((isStem) => isStem())
  const isDoubled = (letters: number) => word.at(-letters - 1) === word.at(-letters - 2)
  return (
    ends('ies', () => without(3, 'y')) ||
    ends('es', () => without(2)) ||
    (!word.endsWith('ss') && ends('s', () => without(1))) ||
    ends('ied', () => without(3, 'y')) ||
    ends(
      'ed',
      () => without(2),
      () => without(1),
      () => isLong && isDoubled(2) && without(3),
    ) ||
    (isLong &&
      (ends(
        'ing',
        () => without(3),
        () => without(3, 'e'),
        () => word.length >= 6 && isDoubled(3) && without(4),
      ) ||
        ends('ily', () => without(3, 'y')) ||
        ends('ly', () => without(2)) ||
        ends(
          'ers',
          () => without(3),
          () => without(2),
        ) ||
        ends(
          'est',
          () => without(3),
          () => without(2),
        ))) ||
    ends(
      'er',
      () => without(2),
      () => without(1),
    )
  )
}

function isDerived(word: string): boolean {
  const singular = word.endsWith('s') && word.length >= 6 ? word.slice(0, -1) : word
  return SUFFIXES.some(([suffix, restoresE]) =>
    [word, singular].some((form) => {
      if (!form.endsWith(suffix) || form.length < suffix.length + 3) return false
      const stem = form.slice(0, -suffix.length)
      return (
        hasEnglishLexiconStem(stem) ||
        (restoresE && hasEnglishLexiconStem(`${stem}e`)) ||
        (stem.endsWith('i') && hasEnglishLexiconStem(`${stem.slice(0, -1)}y`))
      )
    }),
  )
}

/** A word whose keys also write Korean counts only when it is listed itself. */
export function isCommonEnglishWord(word: string): boolean {
  const lower = word.toLowerCase()
  if (hasEnglishLexiconStem(lower)) return true
  if (!/^[a-z]{4,}$/.test(lower) || latinToHangul(lower).complete) return false
  return (
    matchesInflectedOrDerivedEnglish(lower) ||
    PREFIXES.some(
      (prefix) =>
        lower.startsWith(prefix) &&
        lower.length >= prefix.length + 4 &&
        matchesInflectedOrDerivedEnglish(lower.slice(prefix.length)),
    )
  )
}

export function isKnownEnglishOrUserWord(
  word: string,
  { isCommonEnglishWord, userVocabulary }: Pick<MixedWordHelpers, 'isCommonEnglishWord' | 'userVocabulary'>,
): boolean {
  return isCommonEnglishWord(word) || isUserWord(word, userVocabulary)
}

/** What there is to know about words when one is taken apart into English and Korean. */
export interface MixedWordHelpers {
  latinToHangul(keys: string): HangulConversion
  isCommonEnglishWord(word: string): boolean
  isKnownKoreanSyllable(character: string): boolean
  isFrequentKoreanSyllable(character: string): boolean
  userVocabulary?: Vocabulary
}

export function createMixedWordHelpers(userVocabulary?: Vocabulary): MixedWordHelpers {
  return {
    latinToHangul,
    isCommonEnglishWord,
    isKnownKoreanSyllable: isCommonHangulSyllable,
    isFrequentKoreanSyllable: isCommonHangulSyllable,
    userVocabulary,
  }
}

export function isUserWord(word: string, vocabulary?: Vocabulary): boolean {
  return (vocabulary?.get(word.toLowerCase()) ?? 0) >= 1
}

export function looksUnpronounceableLatin(word: string): boolean {
  return vowelShare(word) < 0.25
}

export function looksPronounceableLatin(word: string): boolean {
  return vowelShare(word) >= 0.25 && !/[^aeiouy]{5}/i.test(word)
}

function vowelShare(word: string): number {
  return word.replace(/[^aeiou]/gi, '').length / word.length
}

/** Whether the second letter lies beside the first; read from the first letter's side alone. */
export function isQwertyAdjacent(letter: string, other: string): boolean {
  return QWERTY_ADJACENT.get(letter.toLowerCase())?.includes(other.toLowerCase()) ?? false
}
