import { expect, test } from 'vitest'
import { collapseRepeatedSegments, collapseRepeats, isDegenerateTranscript } from './repetition.ts'

test.each([
  ['네 네 네 네', '네'],
  ['네 네 네', '네 네 네'],
  ['네, 네, 네, 네, 좋아요', '네, 좋아요'],
  ['Yes yes yes yes', 'Yes yes yes yes'],
  ['ㅋㅋㅋㅋㅋㅋㅋㅋ', 'ㅋㅋ'],
  ['ㅋㅋㅋㅋㅋㅋ', 'ㅋ'],
  ['ㅋㅋㅋ', 'ㅋㅋㅋ'],
  ['yes, yes, yes, yes and no', 'yes and no'],
  ['감사합니다. 감사합니다. 감사합니다. 감사합니다.', '감사합니다.'],
  ['so  it\ngoes', 'so it\ngoes'],
  ['😀😀😀😀', '😀'],
])('"%s" is "%s"', (text, collapsed) => {
  expect(collapseRepeats(text)).toBe(collapsed)
})

test('knows a text that is nothing but a loop', () => {
  const texts = ['ㅋㅋㅋㅋㅋㅋㅋㅋ', 'yes, yes, yes, yes and no', 'we met, and we parted', ' ']
  expect(texts.map(isDegenerateTranscript)).toEqual([true, true, false, false])
})

test('segments that say the same become one that lasts as long', () => {
  const segment = (text: string, start: number) => ({ text, start, end: start + 1 })
  const looped = [segment('네 네 네 네', 0), segment('네.', 1), segment(' ', 2), segment('좋아요', 2)]
  expect(collapseRepeatedSegments(looped)).toEqual([{ text: '네', start: 0, end: 2 }, segment('좋아요', 2)])
})

test('a long silence between words doesn’t stall the program', () => {
  // A search that began anew at every blank would outlast the test's time limit.
  expect(collapseRepeats(`a${' '.repeat(500_000)}b`)).toBe('a b')
})
