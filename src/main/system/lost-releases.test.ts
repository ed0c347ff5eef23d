import { expect, onTestFinished, test, vi } from 'vitest'
import { LostReleases } from './lost-releases.ts'

test.each([
  ['lost', [true, true, false, false], 1],
  ['on its way', [true, false, true, true], 0],
  ['of a key that a remapping program keeps from the system', [false, false, false, false], 0],
  ['of a key that the system tells nothing of', [null, null, null, null], 0],
])('a release %s', (_what, answers, told) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const release = vi.fn()
  new LostReleases().press('F9', () => answers.shift() ?? null, release)
  vi.advanceTimersByTime(400)
  expect(release).toHaveBeenCalledTimes(told)
})
