import { expect, test } from 'vitest'
import { freeOf } from './free-processors.ts'

test('Whisper gets the processors that others leave free, and always one', () => {
  expect([freeOf(8, 8, 0.3), freeOf(8, 8, 5.9), freeOf(8, 4, 1), freeOf(8, 8, 8)]).toEqual([8, 2, 4, 1])
})
