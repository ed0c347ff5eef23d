import { expect, test } from 'vitest'
import { type DurationClockOptions, formatDurationClockFromSeconds } from './duration-clock.ts'

test.each<[number, DurationClockOptions | undefined, string]>([
  [0, undefined, '0:00'],
  [59.999, undefined, '0:59'],
  [59.999, { rounding: 'round' }, '1:00'],
  [725, undefined, '12:05'],
  [65, { padMinutes: true }, '01:05'],
  [3725, undefined, '62:05'],
  [3725, { showHours: true }, '1:02:05'],
  [Number.NaN, undefined, '0:00'],
])('%d seconds with %j are "%s"', (seconds, options, text) => {
  expect(formatDurationClockFromSeconds(seconds, options)).toBe(text)
})
