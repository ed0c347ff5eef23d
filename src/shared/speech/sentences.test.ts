import { expect, test } from 'vitest'
import { endAtSentences } from './sentences.ts'

test('parts of a sentence are one, and a new sentence or a long pause begins another', () => {
  const parts = [
    { text: 'We finished the page,', start: 0, end: 2 },
    { text: 'and the form.', start: 2.1, end: 3 },
    { text: '- Great. -And then', start: 3.2, end: 4 },
    { text: 'nobody knew.', start: 9, end: 10 },
    { text: 'it cost -5 points.', start: 10, end: 12 },
  ]
  expect(endAtSentences(parts)).toEqual([
    { text: 'We finished the page, and the form.', start: 0, end: 3 },
    { text: 'Great. And then', start: 3.2, end: 4 },
    { text: 'nobody knew.', start: 9, end: 10 },
    { text: 'It cost -5 points.', start: 10, end: 12 },
  ])
})

test('a line without kana has the marks of the Japanese around it', () => {
  const parts = [
    { text: 'それでは始めましょう.', start: 0, end: 2 },
    { text: '午後三時, 第一会議室.', start: 5, end: 7 },
  ]
  expect(endAtSentences(parts).map(({ text }) => text)).toEqual(['それでは始めましょう。', '午後三時、第一会議室。'])
})

test('a new sentence begins with a capital in every alphabet', () => {
  const parts = ['được rồi.', 'ở đây nhé.', 'ёлка готова.', 'œuvre finie.'].map((text, start) => ({
    text,
    start,
    end: start + 1,
  }))
  expect(endAtSentences(parts).map(({ text }) => text)).toEqual([
    'Được rồi.',
    'Ở đây nhé.',
    'Ёлка готова.',
    'Œuvre finie.',
  ])
})
