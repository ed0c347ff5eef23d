import { expect, test } from 'vitest'
import { collapseRepeatedSegments, collapseRepeats, isDegenerateTranscript } from './repetition.ts'

test.each([
  ['네 네 네 네 네 네 네 네', '네'],
  ['네, 네, 네, 네, 좋아요', '네, 네, 네, 네, 좋아요'],
  ['Não, não, não, não, não quero', 'Não, não, não, não, não quero'],
  ['It costs 10000000 won, call 0000 0000', 'It costs 10000000 won, call 0000 0000'],
  ['ㅋㅋㅋㅋㅋㅋ', 'ㅋㅋㅋㅋㅋㅋ'],
  ['감사합니다. 감사합니다. 감사합니다. 감사합니다.', '감사합니다.'],
  ['감사합니다. 감사합니다. 감사합니다.', '감사합니다. 감사합니다. 감사합니다.'],
  ['so  it\ngoes', 'so it\ngoes'],
  ['😀'.repeat(8), '😀'],
])('"%s" is "%s"', (text, collapsed) => {
  expect(collapseRepeats(text)).toBe(collapsed)
})

test('knows a text that is nothing but a loop', () => {
  const texts = ['ㅋㅋㅋㅋㅋㅋㅋㅋ', '시청해 주셔서 감사합니다. '.repeat(5), 'yes, yes, yes, yes and no', ' ']
  expect(texts.map(isDegenerateTranscript)).toEqual([true, true, false, false])
})

test('segments that say the same become one that lasts as long', () => {
  const segment = (text: string, start: number) => ({ text, start, end: start + 1 })
  const looped = [0, 1, 2, 3].map((start) => segment(start === 1 ? '네.' : '네', start))
  const answers = [segment('좋아요', 4), segment('좋아요.', 5)]
  expect(collapseRepeatedSegments([...looped, segment(' ', 4), ...answers])).toEqual([
    { text: '네', start: 0, end: 4 },
    ...answers,
  ])
})

test('a long silence between words doesn’t stall the program', () => {
  // A search that began anew at every blank would outlast the test's time limit.
  expect(collapseRepeats(`a${' '.repeat(500_000)}b`)).toBe('a b')
})
