import { regionalLocale } from '../../shared/texts/regional-locale.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import { formatDurationClockFromSeconds } from '../../shared/time/duration-clock.ts'

function dateOf(timestamp: number): Date | null {
  const date = new Date(timestamp)
  return Number.isFinite(timestamp) && !Number.isNaN(date.getTime()) ? date : null
}

/** Making a formatter takes longer than a hundred uses of it, and lists need thousands. */
const formats = new Map<string, Intl.DateTimeFormat>()

export function formatWith(timestamp: number, locale: string, options: Intl.DateTimeFormatOptions = {}): string {
  const date = dateOf(timestamp)
  if (!date) return ''
  // A format keeps to the time zone that it was made in, while a laptop travels.
  const name = `${locale} ${JSON.stringify(options)} ${date.getTimezoneOffset()}`
  const format = formats.get(name) ?? new Intl.DateTimeFormat(regionalLocale(locale, navigator.languages), options)
  formats.set(name, format)
  return format.format(date)
}

export const unitText = (
  value: number,
  unit: 'hour' | 'minute' | 'second' | 'megabyte' | 'gigabyte',
  locale: string,
): string => spaced(new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'short' }).format(value), locale)

/** The system writes "45 分" in Japanese and "45分钟" in Chinese, all other texts the other way round. */
export function spaced(text: string, locale: string): string {
  if (locale === 'ja') return text.replace(/(?<=\d) (?=\p{sc=Han})/gu, '')
  return locale.startsWith('zh') ? text.replace(/(?<=\d)(?=\p{sc=Han})/gu, ' ') : text
}

/** Whole minutes, or hours and minutes from an hour on, with the locale's own short units; seconds where it is no minute. */
export function formatDurationLong(ms: number, locale: string): string {
  const seconds = Number.isFinite(ms) && ms > 0 ? ms / 1000 : 0
  const total = Math.round(seconds / 60)
  if (total === 0 && seconds >= 1) return unitText(Math.floor(seconds), 'second', locale)
  if (total < 60) return unitText(total, 'minute', locale)
  const hours = unitText(Math.floor(total / 60), 'hour', locale)
  if (total % 60 === 0) return hours
  return `${hours}${locale === 'ja' ? '' : ' '}${unitText(total % 60, 'minute', locale)}`
}

export function formatClockTime(timestamp: number, locale: string): string {
  return formatWith(timestamp, locale, { timeStyle: 'short' })
}

/** With the year where it isn't this one. */
export function formatDayLabel(timestamp: number, locale: string): string {
  const isThisYear = dateOf(timestamp)?.getFullYear() === new Date().getFullYear()
  const year = isThisYear ? undefined : 'numeric'
  return formatWith(timestamp, locale, { year, month: 'long', day: 'numeric', weekday: 'short' })
}

/** The local calendar day as "YYYY-MM-DD", by which lists are grouped. */
export function getDateKey(timestamp: number): string {
  const date = dateOf(timestamp)
  return date ? localDayKey(date) : ''
}

export function formatDuration(seconds: number): string {
  return formatDurationClockFromSeconds(seconds, { rounding: 'round' })
}

const RECORD_MODE_LABEL: Record<string, TextKey> = {
  dictation: 'record.mode.dictation',
  translate: 'record.mode.translate',
  command: 'record.mode.command',
  caption: 'record.mode.caption',
  'file-transcription': 'record.mode.file',
}

export function recordModeLabelKey(mode: string): TextKey {
  return RECORD_MODE_LABEL[mode] ?? 'record.mode.dictation'
}
