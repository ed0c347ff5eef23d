/*
 * Turns a time in milliseconds into an age by putting a number into one of the given texts.
 */
import type { PopupI18nStrings } from '../../../shared/popups/texts.ts'

/** How long ago something was, in the words of the given texts. */
export function relativeTime(createdAt: unknown, now: number, texts: Partial<PopupI18nStrings>): string {
  if (typeof createdAt !== 'number' || !Number.isFinite(createdAt)) return ''
  // Each unit is rounded down: 90 minutes are 1 hour. A time in the future gives negative minutes
  // and counts as just now.
  const minutes = Math.floor((now - createdAt) / 60_000)
  if (minutes < 1) return texts.timeJustNow ?? ''
  if (minutes < 60) return (texts.timeMinutesAgo ?? '').replace('{{m}}', String(minutes))
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return (texts.timeHoursAgo ?? '').replace('{{h}}', String(hours))
  return (texts.timeDaysAgo ?? '').replace('{{d}}', String(Math.floor(hours / 24)))
}
