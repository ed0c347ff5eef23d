/*
 * Tests the parts of the popups that work without a page: the age texts, the level bars and the
 * countdown.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { relativeTime } from './history-popup/relative-time.ts'
import { levelFrom, nextBarHeights } from './recording-tip/level-bars.ts'
import { Countdown } from './result-popup/countdown.ts'

const MINUTE = 60_000
const texts = {
  timeJustNow: 'just now',
  timeMinutesAgo: '{{m}}m ago',
  timeHoursAgo: '{{h}}h ago',
  timeDaysAgo: '{{d}}d ago',
}

// The negative age is an entry from the future, and 59,999 is the last millisecond before the
// first full minute.
test.each([
  [-5 * MINUTE, 'just now'],
  [59_999, 'just now'],
  [MINUTE, '1m ago'],
  [90 * MINUTE, '1h ago'],
  [30 * 60 * MINUTE, '1d ago'],
  [Number.NaN, ''],
])('tells the age of an entry made %i ms ago', (age, expected) => {
  const now = 1_700_000_000_000
  expect(relativeTime(now - age, now, texts)).toBe(expected)
})

describe('recording tip', () => {
  test('keeps its bars within their row whatever the level', () => {
    let heights = Array(9).fill(2)
    // The level is cut to 1, and the chance is close to its highest. Each tick halves the
    // distance, so after 20 of them the rounded heights equal their targets.
    for (let tick = 0; tick < 20; tick += 1) heights = nextBarHeights(heights, levelFrom(1.7), () => 0.999)
    expect(heights.map(Math.round)).toEqual([2, 11, 21, 22, 22, 22, 21, 11, 2])
    expect([levelFrom(-3), levelFrom('abc'), levelFrom(Number.NaN)]).toEqual([0, 0, 0])
  })
})

describe('countdown of the result popup', () => {
  // The fake clock also drives `Date.now`, by which the countdown measures.
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test('goes on with the rest after a pause', () => {
    const onEnd = vi.fn()
    const countdown = new Countdown(onEnd)
    countdown.start(10_000)
    vi.advanceTimersByTime(9000)
    countdown.pause()
    vi.advanceTimersByTime(60_000)
    countdown.resume()
    // 1000 ms were left at the pause, so 900 are not enough.
    vi.advanceTimersByTime(900)
    expect(onEnd).not.toHaveBeenCalled()
    vi.advanceTimersByTime(5000)
    expect(onEnd).toHaveBeenCalledOnce()
  })
})
