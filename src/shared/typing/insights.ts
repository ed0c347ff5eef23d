import type { HourActivity, InputActivityBucket, InputInsightsSummary, InputTelemetryState } from './input-telemetry.ts'

/** How often an application's fields could be read. */
export interface ReadabilityEvidence {
  appName: string
  samples: number
  readable: number
  unreadable: number
  empty: number
}

const HOUR_MS = 3_600_000
/** Characters in an hour that count as full typing. */
const FULL_HOUR_CHARS = 1200

export function calculateFrictionInsight(chars: number, backspaces: number): InputInsightsSummary['friction'] {
  const [written, removed] = [Math.max(0, chars), Math.max(0, backspaces)]
  const rate = written + removed === 0 ? 0 : removed / (written + removed)
  return {
    rate,
    band: rate < 0.08 ? 'steady' : rate < 0.18 ? 'watch' : 'high',
    editsPer100Chars: roundTo(1, (removed / Math.max(1, written)) * 100),
  }
}

/** The hours in which typing goes best, best first. */
export function rankFlowWindows(
  hourly: readonly HourActivity[],
  activeDays: number,
  limit = 3,
): InputInsightsSummary['flowWindows'] {
  const days = Math.max(1, activeDays)
  return hourly
    .filter(({ hour: _, ...counts }) => Object.values(counts).some((value) => value > 0))
    .map(({ hour, chars, backspaces, activeMs }) => {
      const active = Math.max(0, activeMs)
      const { rate: frictionRate } = calculateFrictionInsight(chars, backspaces)
      const activity = Math.min(1, active / (days * HOUR_MS))
      const density = Math.min(1, Math.max(0, chars) / (days * FULL_HOUR_CHARS))
      const score = Math.round(100 * (0.45 * activity + 0.4 * density + 0.15 * (1 - frictionRate)))
      return { hour, score, activeMinutes: active / days / 60_000, chars, frictionRate }
    })
    .sort((a, b) => b.score - a.score || b.activeMinutes - a.activeMinutes || a.hour - b.hour)
    .slice(0, Math.max(0, Math.floor(limit)))
}

export function summarizeActivity(
  totals: InputActivityBucket,
  period: number,
  dpiScale = 1,
): InputInsightsSummary['averages'] {
  const days = Math.max(1, period)
  const perDay = (value: number) => Math.round(value / days)
  return {
    keystrokes: perDay(totals.keystrokes),
    clicks: perDay(totals.clicks),
    words: perDay(totals.words),
    sentences: perDay(totals.sentences),
    chars: perDay(totals.chars),
    backspaces: perDay(totals.backspaces),
    shortcuts: perDay(totals.shortcuts),
    scrollTicks: perDay(totals.scrollTicks),
    mouseDistanceMeters: roundTo(2, pixelsToMeters(totals.mouseDistancePx, dpiScale) / days),
    activeMinutes: perDay(totals.activeMs / 60_000),
  }
}

/** By 96 pixels to the inch, as all systems pretend. */
export function pixelsToMeters(pixels: number, dpiScale = 1): number {
  return (pixels / (96 * (dpiScale || 1))) * 0.0254
}

/** The longest run of days in a row; the dates ascend. */
export function longestStreak(dates: readonly string[]): number {
  let longest = 0
  let current = 0
  let previous = Number.NaN
  for (const date of dates) {
    const day = new Date(`${date}T00:00:00`).getTime()
    current = Math.round((day - previous) / 86_400_000) === 1 ? current + 1 : 1
    longest = Math.max(longest, current)
    previous = day
  }
  return longest
}

/** Proposes an application whose fields could never be read. */
export function recommendAppExclusion(
  evidence: ReadabilityEvidence,
  minSamples = 4,
): InputTelemetryState['exclusionRecommendation'] {
  const appName = evidence.appName.trim()
  const { samples, readable, unreadable, empty } = evidence
  if (!appName || samples < Math.max(1, minSamples) || readable > 0 || (unreadable + empty) / samples < 0.75)
    return null
  return { appName, reason: unreadable >= empty ? 'repeated-unreadable' : 'repeated-empty', samples }
}

function roundTo(decimals: number, value: number): number {
  return Math.round(value * 10 ** decimals) / 10 ** decimals
}
