import { expect, test, vi } from 'vitest'
import { hearWhole } from './hear-whole.ts'

/** Ten seconds of a voice with a pause at seven. */
const pcm = new Uint8Array(
  Int16Array.from({ length: 160_000 }, (_, index) =>
    index > 112_000 && index < 120_000 ? 0 : 4000 * Math.sin(index / 20) * (1.2 + Math.sin(index / 900)),
  ).buffer,
)
const heard = (text: string) => ({ text, segments: [{ text, start: 1, end: 2 }] })

test('a piece with far too few words for its sound is heard again in halves, and keeps what that brings', async () => {
  const lost = 'The export is much slower than I would like, by the way, and nobody knows the reason.'
  const answers = ['How slow?', lost, 'How slow?']
  const hear = vi.fn(async () => heard(answers.shift() ?? `${lost} ${lost}`))
  const { text, segments } = await hearWhole(pcm, hear)
  expect(text).toBe(`${lost} How slow?`)
  expect(segments.map(({ start }) => Math.round(start))).toEqual([1, 8])

  hear.mockClear()
  expect((await hearWhole(pcm, hear)).text).toBe(`${lost} ${lost}`)
  expect(hear).toHaveBeenCalledOnce()
})
