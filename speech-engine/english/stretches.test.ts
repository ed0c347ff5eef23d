import { expect, test } from 'vitest'
import { withoutLongSilences } from '../silence.ts'
import { cutAtPauses } from './stretches.ts'

/** Phrases of four seconds with half a second between them, over a constant noise. */
const isPause = (second: number) => second % 4.5 > 4
const speech = Int16Array.from({ length: 16_000 * 60 }, (_, sample) => {
  const noise = ((sample * 7919) % 200) - 100
  return noise + (isPause(sample / 16_000) ? 0 : Math.round(5_000 * Math.sin(sample / 20)))
})

test('a recording is cut in its pauses only, and nothing of it is lost', () => {
  const pcm = Buffer.from(speech.buffer)
  const stretches = cutAtPauses(pcm)
  expect(Buffer.concat(stretches.map((stretch) => stretch.pcm)).equals(pcm)).toBe(true)
  expect(stretches.length).toBeGreaterThan(4)
  for (const { start } of stretches.slice(1)) expect(isPause(start)).toBe(true)
  expect(cutAtPauses(Buffer.alloc(5))).toEqual([{ start: 0, pcm: Buffer.alloc(5) }])
})

test('a long silence is shortened, and the words behind it keep their time', () => {
  const second = 32_000
  const pcm = Buffer.concat([Buffer.alloc(5 * second), Buffer.from(speech.buffer), Buffer.alloc(5 * second)])
  const condensed = withoutLongSilences(pcm)
  expect(condensed.pcm.length / second).toBeCloseTo(60, 0)
  expect(condensed.timeOf(0)).toBeCloseTo(5)
  expect(condensed.timeOf(30)).toBeCloseTo(35)
  expect(withoutLongSilences(Buffer.alloc(second)).pcm.length).toBe(0)
})
