import type { InputInsightsSummary } from '../../shared/typing/input-telemetry.ts'
import { pixelsToMeters } from '../../shared/typing/insights.ts'
import { formatWith } from '../texts/formatters.ts'

export interface ChartBar {
  label: string
  value: number
  /** The value in full, for those who point at the bar or hear it. */
  hint: string
}

type Summary = InputInsightsSummary | null

export function dailySeries(summary: Summary, counter: 'keystrokes' | 'words'): ChartBar[] {
  return (summary?.daily ?? []).map((day) => ({
    label: monthAndDay(day.date),
    value: day[counter],
    hint: `${monthAndDay(day.date)} · ${grouped(day[counter])}`,
  }))
}

export function dailyTravelSeries(summary: Summary): ChartBar[] {
  return (summary?.daily ?? []).map(({ date, mouseDistancePx }) => {
    const value = Math.round(pixelsToMeters(mouseDistancePx) * 10) / 10
    return { label: monthAndDay(date), value, hint: `${monthAndDay(date)} · ${grouped(value)} m` }
  })
}

export function hourlySeries(summary: Summary): ChartBar[] {
  return (summary?.hourly ?? []).map(({ hour, keystrokes }) => ({
    label: String(hour),
    value: keystrokes,
    hint: `${hour}:00 · ${grouped(keystrokes)}`,
  }))
}

/** Under so many bars there is one label. */
export function dailyLabelSpacing(days: number): number {
  return days > 14 ? 3 : days > 7 ? 2 : 1
}

export function monthAndDay(date: string): string {
  const { lang } = document.documentElement
  return formatWith(Date.parse(`${date}T00:00`), lang, { month: 'numeric', day: 'numeric' })
}

export function grouped(value: number): string {
  return value.toLocaleString(document.documentElement.lang)
}
