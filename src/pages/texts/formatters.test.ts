import { afterEach, expect, test, vi } from 'vitest'
import { formatClockTime, formatDayLabel, formatDurationLong } from './formatters.ts'

afterEach(() => vi.unstubAllGlobals())

test('a day of another year is told from the same day of this one', () => {
  const now = new Date()
  const yearAgo = new Date(now.getFullYear() - 1, now.getMonth(), 1)
  expect(formatDayLabel(yearAgo.getTime(), 'ko')).toContain(`${yearAgo.getFullYear()}년`)
  expect(formatDayLabel(now.getTime(), 'ko')).not.toContain('년')
  expect(formatDayLabel(Number.NaN, 'ko')).toBe('')
})

test('a date is written as where the user lives, but in the language of the program', () => {
  vi.stubGlobal('navigator', { languages: ['en-GB', 'en', 'zh-TW'] })
  const evening = new Date(new Date().getFullYear(), 11, 28, 17, 5).getTime()
  expect(formatDayLabel(evening, 'en')).toMatch(/28 December$/)
  expect(formatClockTime(evening, 'en')).toBe('17:05')
  expect(formatClockTime(evening, 'zh')).toBe('17:05')
  expect(formatDayLabel(evening, 'de')).toMatch(/28\. Dezember$/)
})

test.each([
  ['de', 25_000, '25 Sek.'],
  ['de', 45_000, '1 Min.'],
  ['de', 5_400_000, '1 Std. 30 Min.'],
  ['ja', 5_400_000, '1時間30分'],
  ['zh', 5_400_000, '1 小时 30 分钟'],
])('in %s %i ms last %s', (locale, duration, text) => {
  expect(formatDurationLong(duration, locale)).toBe(text)
})
