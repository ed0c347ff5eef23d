import { expect, test } from 'vitest'
import { joinToSentences } from './timed-sentences.ts'

const timed = (words: string) =>
  words.split(' ').map((text, index) => ({ text, start: index, end: index + 0.9, confidence: 1 }))

test.each([
  // The words of one service lack what the text was given afterwards.
  ['Yes. I paid $3.50 for it, no?', 'yes i paid three fifty for it no', ['0 Yes.', '1 I paid $3.50 for it, no?']],
  ['네, 맞아요. 내일 봬요!', '네, 맞아요. 내일 봬요!', ['0 네, 맞아요.', '2 내일 봬요!']],
  ['はい。明日です。', 'はい 明日 です', ['0 はい。', '1 明日です。']],
  ['nobody said this', 'other words entirely', ['0 nobody said this']],
  ['A. A. A.', 'a a a', ['0 A.', '1 A.', '2 A.']],
])('words become the sentences of "%s" again', (text, words, sentences) => {
  expect(joinToSentences(text, timed(words)).map((each) => `${each.start} ${each.text}`)).toEqual(sentences)
})

test('a long pause parts what has no full stop', () => {
  const [one, other] = timed('so yes')
  if (!one || !other) throw new Error()
  expect(joinToSentences('so yes', [one, { ...other, start: 5, end: 6 }])).toMatchObject([
    { text: 'so', end: 0.9 },
    { text: 'yes', start: 5 },
  ])
})
