import { expect, test } from 'vitest'
import { HeardLanguages } from './heard-languages.ts'

test('a recording is in the language that its previews agree on, and no other recording is', () => {
  const recording = Buffer.from(Int32Array.from({ length: 100_000 }, (_, index) => index * 7919).buffer)
  const languages = new HeardLanguages()
  languages.remember(recording.subarray(0, 220_000), 'ko', 0.99)
  expect(languages.languageOf(recording)).toBeUndefined()
  languages.remember(recording.subarray(50_000, 270_000), 'ja', 0.5)
  languages.remember(recording.subarray(100_000, 320_000), 'ko', 0.99)
  // Behind them may be a sentence that none of them has heard.
  expect(languages.languageOf(recording)).toBeUndefined()
  expect(languages.languageOf(recording.subarray(0, 360_000))).toBe('ko')
  expect(languages.languageOf(recording.subarray(220_000))).toBeUndefined()
  languages.remember(recording.subarray(140_000, 360_000), undefined, 0.99)
  expect(languages.languageOf(recording.subarray(0, 360_000))).toBeUndefined()
})
