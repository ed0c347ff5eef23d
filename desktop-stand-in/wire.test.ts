import { expect, test } from 'vitest'
import { decode, encode } from './wire.ts'

test.each([
  [{ text: '한글 "quoted" \u2028', none: undefined, nothing: null, deep: [{ a: 1 }] }],
  [new Uint8Array(100_000).fill(7).subarray(3)],
])('what crosses to a page arrives as it was: %#', (value) => {
  expect(decode(encode(value))).toEqual(structuredClone(value))
})

test('a function is refused, as Electron does', () => {
  expect(() => encode({ call() {} })).toThrow('could not be cloned')
})
