import { expect, test } from 'vitest'
import {
  acceptCaptionRefinement,
  agreedCaptionPrefix,
  type CaptionTickInput,
  captionChangeRatio,
  captionFailureBackoffMs,
  decideCaptionTick,
} from './caption-streaming.ts'

const speaking: CaptionTickInput = {
  bufferMs: 3000,
  hasZared: true,
  sinceZaredMs: 100,
  sincePartialMs: 5000,
  busy: false,
}
const silent = { hasZared: false, sinceZaredMs: Number.MAX_SAFE_INTEGER }

test.each<[action: string, input: Partial<CaptionTickInput>]>([
  ['wait', { ...silent, busy: true, bufferMs: 30_000 }],
  ['wait', { ...silent, bufferMs: 1500 }],
  ['trim-idle', { ...silent, bufferMs: 1500.1 }],
  ['wait', { consecutiveFailures: 1, sinceFailureMs: 499, bufferMs: 24_000 }],
  ['force-commit', { consecutiveFailures: 1, sinceFailureMs: 500, bufferMs: 24_000 }],
  ['drop-overflow', { consecutiveFailures: 1, sinceFailureMs: 0, bufferMs: 24_000.1 }],
  ['wait', { bufferMs: 799, sinceZaredMs: 5000 }],
  ['finalize', { bufferMs: 800, sinceZaredMs: 5000 }],
  ['partial', { bufferMs: 4999, sinceZaredMs: 699 }],
  ['finalize', { bufferMs: 4999, sinceZaredMs: 700 }],
  ['finalize', { bufferMs: 5000, sinceZaredMs: 250 }],
  ['force-commit', { bufferMs: 10_000, sinceZaredMs: 249 }],
  ['wait', { sincePartialMs: 999 }],
  ['partial', { sincePartialMs: 1000 }],
])('%s after %o', (action, input) => {
  expect(decideCaptionTick({ ...speaking, ...input })).toBe(action)
})

test('waits ever longer for a recogniser that fails, up to a limit', () => {
  expect([0, 1, 2, 3, 4, 5, 20].map((failures) => captionFailureBackoffMs(failures))).toEqual([
    0, 500, 1000, 2000, 4000, 8000, 8000,
  ])
})

test('only words that two recognitions agree on from the start are sure', () => {
  const agreed = (previous: string, current: string) => agreedCaptionPrefix(previous.split(' '), current.split(' '))
  expect(agreed('we meet at three', 'we meet at four today')).toEqual(['we', 'meet', 'at'])
  expect(agreed('We', 'we')).toEqual([])
  expect(agreed('we meet', 'we meet at')).toEqual(['we', 'meet'])
})

test.each([
  ['', '', 0],
  ['abc', '', 1],
  ['안녕 하세요', '안녕하세요', 0],
  ['abcdefghij', 'abcdefg', 0.3],
  ['kitten 😀', 'sitting 😀', 3 / 8],
])('from "%s" to "%s" changes %d of the text', (from, to, ratio) => {
  expect(captionChangeRatio(from, to)).toBeCloseTo(ratio)
})

test.each([
  ['안녕 하세요', '“안녕하세요”', '안녕하세요'],
  ['안녕 하세요', '\r\n 안녕하세요. \n설명입니다', '안녕하세요.'],
  ['안녕 하세요 ', '안녕 하세요', null],
  ['안녕', '"”', null],
  ['abcdefghijk', 'abcdefg', null],
  ['We met', 'They had a long meeting', null],
])('of "%s" the model made "%s"', (recognised, answer, accepted) => {
  expect(acceptCaptionRefinement(recognised, answer)).toBe(accepted)
})
