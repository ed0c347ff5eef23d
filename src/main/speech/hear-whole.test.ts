import { expect, test, vi } from 'vitest'
import { hearWhole } from './hear-whole.ts'

/** Ten seconds of a voice with a pause at seven. */
const pcm = new Uint8Array(
  Int16Array.from({ length: 160_000 }, (_, index) =>
    index > 112_000 && index < 120_000 ? 0 : 4000 * Math.sin(index / 20) * (1.2 + Math.sin(index / 900)),
  ).buffer,
)
const heard = (text: string, end = 10) => ({ text, segments: [{ text, start: 1, end }] })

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

test('who speaks after the last words that were heard is heard alone, and nobody twice', async () => {
  const first = 'It should take a day, maybe a day and a half, and then we can send it out to all of them.'
  const answers = [heard(first, 7), heard('I agree.'), heard(first, 7), heard('To all of them.')]
  const hear = async () => answers.shift() ?? heard('')
  const { text, segments } = await hearWhole(pcm, hear)
  expect(text).toBe(`${first} I agree.`)
  expect(segments[1]?.start).toBeCloseTo(8.4, 1)
  expect((await hearWhole(pcm, hear)).text).toBe(first)
})
