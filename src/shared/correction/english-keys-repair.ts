import { editDistance } from '../hangul/words.ts'
import { isCommonEnglishWord, isQwertyAdjacent } from './english-lexicon.ts'
import { COMMON_ENGLISH_WORDS } from './english-words.ts'
import { fixKnownMisspelling, matchCase } from './misspellings.ts'

const DOUBLED_LETTERS = 'lsrtnmpcfgdboe'
const LAST_LETTERS = 'endrtly'

const wordsByLength = new Map<number, string[]>()
for (const word of COMMON_ENGLISH_WORDS) {
  const others = wordsByLength.get(word.length)
  if (others) others.push(word)
  else wordsByLength.set(word.length, [word])
}

/** The first common word that two swapped neighbours make of the keys. */
export function findAdjacentTransposedEnglishWord(keys: string): string | null {
  if (keys.length < 4) return null
  for (let index = 0; index < keys.length - 1; index += 1) {
    const swapped = keys.slice(0, index) + keys.charAt(index + 1) + keys.charAt(index) + keys.slice(index + 2)
    if (isCommonEnglishWord(swapped)) return swapped
  }
  return null
}

/** The English word behind keys with a slip in them. The likeliest slips come first. */
export function findFuzzyEnglishForLooseJamo(keys: string): string | null {
  if (keys.length < 3) return null
  const repeated = repairRepeatedLetters(keys)
  if (repeated) return repeated
  if (!/^[A-Za-z]+$/.test(keys)) return null
  const lower = keys.toLowerCase()
  const word = addMissingLetter(lower) ?? dropExtraKey(lower) ?? replaceWrongKey(lower)
  return word && matchCase(keys, word)
}

const resolve = (text: string) => (isCommonEnglishWord(text) ? text : fixKnownMisspelling(text))

function repairRepeatedLetters(keys: string): string | null {
  const resolveChanged = (text: string) => (text !== keys && text.length >= 3 ? resolve(text) : null)
  const shortened = resolveChanged(keys.replace(/(.)\1{2,}/g, '$1$1')) ?? resolveChanged(keys.replace(/(.)\1+/g, '$1'))
  if (shortened) return shortened
  for (const { 0: run, index } of keys.matchAll(/(.)\1+/g)) {
    const text = keys.slice(0, index + 1) + keys.slice(index + run.length)
    if (text.length < 3) continue
    const resolved = resolve(text) ?? (/^[A-Za-z]+$/.test(text) ? findAdjacentTransposedEnglishWord(text) : null)
    if (resolved) return resolved
  }
  return null
}

function addMissingLetter(keys: string): string | null {
  if (keys.length < 4) return null
  for (let index = 1; index < keys.length; index += 1) {
    const letter = keys.charAt(index)
    const doubled = keys.slice(0, index) + letter + keys.slice(index)
    if (DOUBLED_LETTERS.includes(letter) && COMMON_ENGLISH_WORDS.has(doubled)) return doubled
  }
  if (keys.length < 5) return null
  const finished = Array.from(LAST_LETTERS, (letter) => keys + letter).find((word) => COMMON_ENGLISH_WORDS.has(word))
  return (
    finished ??
    onlyOne(
      (wordsByLength.get(keys.length + 1) ?? []).filter(
        (word) => word.charAt(0) === keys.charAt(0) && editDistance(word, keys) === 1,
      ),
    )
  )
}

function dropExtraKey(keys: string): string | null {
  if (keys.length < 5) return null
  for (let index = keys.length - 1; index >= 1; index -= 1) {
    const letter = keys.charAt(index)
    const neighbours = [keys.charAt(index - 1), keys.charAt(index + 1)]
    if (!neighbours.some((neighbour) => neighbour && isQwertyAdjacent(letter, neighbour))) continue
    const word = keys.slice(0, index) + keys.slice(index + 1)
    if (COMMON_ENGLISH_WORDS.has(word)) return word
  }
  return null
}

function replaceWrongKey(keys: string): string | null {
  if (keys.length < 4) return null
  const candidates: string[] = []
  const slips: string[] = []
  for (const word of wordsByLength.get(keys.length) ?? []) {
    const wrong = onlyDifference(keys, word)
    if (wrong < 0) continue
    candidates.push(word)
    if (isQwertyAdjacent(keys.charAt(wrong), word.charAt(wrong))) slips.push(word)
  }
  return onlyOne(slips) ?? (keys.length >= 5 ? onlyOne(candidates) : null)
}

/** Where two words of one length differ; -1 unless that is exactly one place. */
function onlyDifference(one: string, other: string): number {
  let place = -1
  for (let index = 0; index < one.length; index += 1) {
    if (one.charCodeAt(index) === other.charCodeAt(index)) continue
    if (place >= 0) return -1
    place = index
  }
  return place
}

function onlyOne(words: readonly string[]): string | null {
  return words.length === 1 ? (words[0] ?? null) : null
}
