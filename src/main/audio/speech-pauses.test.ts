import { expect, test } from 'vitest'
import { findCut } from './speech-pauses.ts'

/** Ten seconds of a voice in a room with noise; pauses as from and to. */
function speech(pauses: [from: number, to: number][], noise: number): Uint8Array {
  const samples = Int16Array.from({ length: 160_000 }, (_, index) => {
    const seconds = index / 16_000
    const isPause = pauses.some(([from, to]) => seconds >= from && seconds < to)
    return noise * Math.sin(index * index) + (isPause ? 0 : 4000 * Math.sin(index / 20) * (1.2 + Math.sin(index / 900)))
  })
  return new Uint8Array(samples.buffer)
}

test.each([
  [
    'the longest pause of the later half',
    9,
    [
      [1, 3],
      [6, 6.6],
      [8, 8.2],
    ],
    6.3,
  ],
  [
    'also in a noisy room',
    500,
    [
      [1, 3],
      [6, 6.6],
      [8, 8.2],
    ],
    6.3,
  ],
  [
    'the later of two',
    9,
    [
      [6, 6.4],
      [8, 8.4],
    ],
    8.2,
  ],
  ['a pause that has just begun', 9, [[9.6, 10]], 9.8],
] as [string, number, [number, number][], number][])('cuts at %s', (_, noise, pauses, seconds) => {
  expect(findCut(speech(pauses, noise)) / 32_000).toBeCloseTo(seconds, 1)
})
