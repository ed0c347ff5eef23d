import { formatWith, spaced } from './formatters.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** "3 minutes ago", "yesterday"; from a week on, the date itself. */
export function relativeDateText(timestamp: number, now: number, locale: string): string {
  const date = new Date(timestamp)
  if (Number.isNaN(date.getTime())) return ''
  const format = new Intl.RelativeTimeFormat(locale, { numeric: 'auto', style: 'short' })
  const relative = (value: number, unit: Intl.RelativeTimeFormatUnit) => spaced(format.format(value, unit), locale)
  const age = Math.max(0, now - timestamp)
  if (age < MINUTE) return relative(0, 'second')
  if (age < HOUR) return relative(-Math.floor(age / MINUTE), 'minute')

  const days = Math.round((startOfDay(now) - startOfDay(timestamp)) / DAY)
  if (days === 0) return relative(-Math.floor(age / HOUR), 'hour')
  if (days < 7) return relative(-days, 'day')
  const sameYear = date.getFullYear() === new Date(now).getFullYear()
  return formatWith(timestamp, locale, { year: sameYear ? undefined : 'numeric', month: 'short', day: 'numeric' })
}

function startOfDay(timestamp: number): number {
  return new Date(timestamp).setHours(0, 0, 0, 0)
}
