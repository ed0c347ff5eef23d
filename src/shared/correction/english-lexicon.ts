import { editDistance } from '../hangul/words.ts'
import { COMMON_ENGLISH_WORDS, EXTENDED_ENGLISH_STEMS } from './english-words.ts'
import { matchCase } from './misspellings.ts'

/** So common that a slip was likelier meant to be it than a rarer word. */
export function isCommonEnglishWord(word: string): boolean {
  const lower = word.toLowerCase()
  return COMMON_ENGLISH_WORDS.has(lower) || EXTENDED_ENGLISH_STEMS.has(lower)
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

/** The common word in which one slip was made, such as "hello" for "helo"; null when several are as likely. */
export function findFuzzyEnglishForLooseJamo(keys: string): string | null {
  const typed = keys.toLowerCase().replace(/(.)\1{2,}/g, '$1$1')
  if (typed.length < 4) return null
  const near = [...COMMON_ENGLISH_WORDS].filter(
    (word) =>
      word.charAt(0) === typed.charAt(0) && Math.abs(word.length - typed.length) <= 1 && editDistance(word, typed) <= 1,
  )
  // A letter that was doubled, or swapped with its neighbour, is likelier than another one.
  const lettersOf = (word: string) => [...new Set(word)].sort().join('')
  const sameLetters = near.filter((word) => lettersOf(word) === lettersOf(typed))
  const [word, ...others] = sameLetters.length > 0 ? sameLetters : near
  return word && others.length === 0 ? matchCase(keys, word) : null
}
