import { expect, test } from 'vitest'
import { utterancesOf } from './utterances.ts'

test('a recording is parted in its pauses, where the parts are long enough to tell their language', () => {
  const pauses = [
    [3, 3.4],
    [4, 4.4],
    [7, 7.1],
    [7.3, 7.9],
    [9.5, 9.8],
  ]
  const samples = Int16Array.from({ length: 160_000 }, (_, index) => {
    const isPause = pauses.some(([from = 0, to = 0]) => index >= from * 16_000 && index < to * 16_000)
    return 20 * Math.sin(index * index) + (isPause ? 0 : 4000 * Math.sin(index / 20))
  })
  const parts = utterancesOf(Buffer.from(samples.buffer))
  expect(parts.map(({ length }) => Math.round(length / 3200) / 10)).toEqual([3.2, 4.4, 2.4])
  expect(Buffer.concat(parts)).toEqual(Buffer.from(samples.buffer))
})
