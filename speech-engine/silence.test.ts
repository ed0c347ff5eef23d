import { expect, test } from 'vitest'
import { withoutLongSilences } from './silence.ts'

test('a long silence is shortened, and the words behind it keep their time', () => {
  const second = 32_000
  // Phrases of four seconds with half a second between them, over a constant noise.
  const speech = Int16Array.from({ length: 16_000 * 60 }, (_, sample) => {
    const noise = ((sample * 7919) % 200) - 100
    return noise + ((sample / 16_000) % 4.5 > 4 ? 0 : Math.round(5_000 * Math.sin(sample / 20)))
  })
  const pcm = Buffer.concat([Buffer.alloc(5 * second), Buffer.from(speech.buffer), Buffer.alloc(5 * second)])
  const condensed = withoutLongSilences(pcm)
  expect(condensed.pcm.length / second).toBeCloseTo(60, 0)
  expect(condensed.timeOf(0)).toBeCloseTo(5)
  expect(condensed.timeOf(30)).toBeCloseTo(35)
  expect(withoutLongSilences(Buffer.alloc(second)).pcm.length).toBe(0)
})
