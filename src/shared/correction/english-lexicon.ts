import { COMMON_ENGLISH_WORDS, EXTENDED_ENGLISH_STEMS } from './english-words.ts'
import { wordPairs } from './word-list.ts'

/** For each letter of an American keyboard those around it, as a finger slips. */
const QWERTY_ADJACENT = wordPairs(`
  q=wa w=qeasd e=wsdr r=edft t=rfgy y=tghu u=yhji i=ujko o=iklp p=ol a=qwsxz s=qweadzx d=wersfxc f=ertdgcv
  g=rtyfhvb h=tyugjbn j=yuihknm k=uiojlm l=opk z=asx x=zsdc c=xdfv v=cfgb b=vghn n=bhjm m=njk
`)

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

/** Whether the second letter lies beside the first; read from the first letter's side alone. */
export function isQwertyAdjacent(letter: string, other: string): boolean {
  return QWERTY_ADJACENT.get(letter.toLowerCase())?.includes(other.toLowerCase()) ?? false
}
