import { expect, test } from 'vitest'
import { formatDayLabel } from './formatters.ts'

test('a day of another year is told from the same day of this one', () => {
  const now = new Date()
  const yearAgo = new Date(now.getFullYear() - 1, now.getMonth(), 1)
  expect(formatDayLabel(yearAgo.getTime(), 'ko')).toContain(`${yearAgo.getFullYear()}년`)
  expect(formatDayLabel(now.getTime(), 'ko')).not.toContain('년')
  expect(formatDayLabel(Number.NaN, 'ko')).toBe('')
})
