import { describe, expect, test } from 'vitest'
import { decomposeHangul, isAllValidSyllables } from './jamo.ts'
import { hangulToLatin, JAMO_TO_KEYS, KEY_TO_JAMO, latinToHangul } from './two-set-keyboard.ts'
import { editDistance, scriptCounts, spellingDistance, tokenizeWords } from './words.ts'

describe('the two-set keyboard', () => {
  test.each([
    ['dkssudgktpdy', '안녕하세요', true],
    ['DKSSUD', '안녕', true],
    ['rkqtdl', '값이', true],
    ['dlfrdj', '읽어', true],
    ['dlfrj', '일거', true],
    ['rkE', '가ㄸ', false],
    ['hk', 'ㅘ', false],
    ['hello', 'ㅗ디ㅣㅐ', false],
    ['dkssud!', '안녕!', false],
    ['', '', true],
  ])('writes %j as %s', (keys, text, complete) => {
    expect(latinToHangul(keys)).toEqual({ text, complete })
  })

  test.each([
    ['있어', 'dlTdj'],
    ['값', 'rkqt'],
    ['ㅘ', 'hk'],
    ['A가', 'Ark'],
  ])('finds the keys of %s', (text, keys) => {
    expect(hangulToLatin(text)).toBe(keys)
  })

  test('gives every syllable back from its keys', () => {
    expect([KEY_TO_JAMO.size, JAMO_TO_KEYS.size]).toEqual([33, 51])
    for (let code = 0xac00; code <= 0xd7a3; code += 1) {
      const syllable = String.fromCharCode(code)
      expect(latinToHangul(hangulToLatin(syllable)), syllable).toEqual({ text: syllable, complete: true })
    }
  })
})

test.each([
  ['hte', 'the', 1],
  ['recieve', 'receive', 1],
  ['ca', 'abc', 3],
  ['', 'ab', 2],
])('%j is %i edits from %j', (a, b, distance) => {
  expect(editDistance([...a], [...b])).toBe(distance)
})

test('compares Hangul by jamo and Latin whatever its case', () => {
  expect(decomposeHangul('값A')).toEqual(['ㄱ', 'ㅏ', 'ㅄ', 'a'])
  expect(spellingDistance('안녕', '안넝')).toBe(1)
  expect(spellingDistance('The', 'the')).toBe(0)
})

test('finds words with their places', () => {
  expect(tokenizeWords("don't github에 3시!")).toEqual([
    { text: "don't", start: 0, end: 5 },
    { text: 'github에', start: 6, end: 13 },
    { text: '3시', start: 14, end: 16 },
  ])
  expect(scriptCounts('github에 3시 ㅋ')).toEqual({ hangul: 3, latin: 6 })
  expect(isAllValidSyllables('', () => true)).toBe(false)
})
