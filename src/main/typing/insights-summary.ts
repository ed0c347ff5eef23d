import { gte } from 'drizzle-orm'
import { screen } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import {
  type Acceptance,
  type DayActivity,
  emptyInsightsSummary,
  type HourActivity,
  type InputInsightsSummary,
  mergeActivityBucket,
} from '../../shared/typing/input-telemetry.ts'
import {
  calculateFrictionInsight,
  longestStreak,
  rankFlowWindows,
  summarizeActivity,
} from '../../shared/typing/insights.ts'
import { getDatabase } from '../data/database.ts'
import { inputActivity, personalPhrases, suggestions, typingSamples } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { countRows } from './row-count.ts'

type ActivityRow = typeof inputActivity.$inferSelect
type AppActivity = InputInsightsSummary['topApps'][number]

const DAY_MS = 86_400_000
const TOP_HOURS = 6
const TOP_APPS = 12

const log = getLogger('InputTelemetryService')

/** The figures of the last days, today included. A failure leaves what was added up before it. */
export function readInsightsSummary(period = 7): InputInsightsSummary {
  const days = Math.min(365, Math.max(1, Math.trunc(period) || 1))
  const summary = emptyInsightsSummary(days)
  try {
    const rows = readActivitySince(days)
    for (const row of rows) mergeActivityBucket(summary.totals, row)
    return { ...summary, ...describeActivity(rows, summary, days), ...describeSuggestions(days), ...countLearned() }
  } catch (thrown) {
    log.warn(`입력 인사이트 조회 실패: ${causeOf(thrown)}`)
    return { ...summary, averages: summarizeActivity(summary.totals, days) }
  }
}

function readActivitySince(days: number): ActivityRow[] {
  const first = new Date()
  first.setHours(0, 0, 0, 0)
  first.setDate(first.getDate() - (days - 1))
  return getDatabase()
    .select()
    .from(inputActivity)
    .where(gte(inputActivity.date, localDayKey(first)))
    .all()
}

function describeActivity(rows: readonly ActivityRow[], { totals }: InputInsightsSummary, days: number) {
  const daily = new Map<string, DayActivity>()
  const hours = new Map<number, HourActivity>()
  const apps = new Map<string, AppActivity>()
  for (const row of rows) {
    const { date, hour, appName } = row
    const noDay = { date, keystrokes: 0, clicks: 0, words: 0, sentences: 0, mouseDistancePx: 0, activeMs: 0 }
    addTo(daily, date, noDay, row)
    addTo(hours, hour, { hour, keystrokes: 0, clicks: 0, chars: 0, backspaces: 0, activeMs: 0 }, row)
    if (appName) addTo(apps, appName, { appName, keystrokes: 0, clicks: 0, activeMs: 0 }, row)
  }
  const days_ = [...daily.values()].sort((a, b) => (a.date < b.date ? -1 : 1))
  const hourly = emptyInsightsSummary(days).hourly.map((empty) => hours.get(empty.hour) ?? empty)
  return {
    daily: days_,
    hourly,
    topHours: mostKeystrokes([...hours.values()]).slice(0, TOP_HOURS),
    topApps: mostKeystrokes([...apps.values()]).slice(0, TOP_APPS),
    activeDays: days_.length,
    longestStreakDays: longestStreak(days_.map(({ date }) => date)),
    peakDay: mostKeystrokes(days_)[0] ?? null,
    averages: summarizeActivity(totals, days, getDisplayScaleFactor()),
    friction: calculateFrictionInsight(totals.chars, totals.backspaces),
    flowWindows: rankFlowWindows(hourly, days_.length),
  }
}

/** Sums the counters that the entry has. */
function addTo<Key, Entry extends object>(entries: Map<Key, Entry>, key: Key, empty: Entry, row: ActivityRow): void {
  const entry = entries.get(key) ?? empty
  const counts = entry as Record<string, number>
  for (const [name, value] of Object.entries(row)) {
    if (name in entry && name !== 'hour' && typeof value === 'number') counts[name] = (counts[name] ?? 0) + value
  }
  entries.set(key, entry)
}

function mostKeystrokes<Entry extends { keystrokes: number }>(entries: readonly Entry[]): Entry[] {
  return entries.toSorted((a, b) => b.keystrokes - a.keystrokes)
}

function describeSuggestions(days: number): Pick<InputInsightsSummary, 'suggestions' | 'suggestionApps'> {
  const rows = getDatabase()
    .select({ appName: suggestions.appName, accepted: suggestions.accepted, latencyMs: suggestions.latencyMs })
    .from(suggestions)
    .where(gte(suggestions.createdAt, Date.now() - days * DAY_MS))
    .all()
  const named = Map.groupBy(rows, ({ appName }) => appName?.trim() ?? '')
  named.delete('')
  return {
    suggestions: acceptanceOf(rows),
    suggestionApps: [...named]
      .map(([appName, own]) => ({ appName, ...acceptanceOf(own) }))
      .sort((a, b) => b.total - a.total || b.acceptRate - a.acceptRate || (a.appName < b.appName ? -1 : 1))
      .slice(0, TOP_APPS),
  }
}

function acceptanceOf(rows: readonly { accepted: boolean; latencyMs: number | null }[]): Acceptance {
  const accepted = rows.filter((row) => row.accepted).length
  const latencies = rows.flatMap(({ latencyMs }) => latencyMs ?? [])
  const sum = latencies.reduce((total, latency) => total + latency, 0)
  return {
    total: rows.length,
    accepted,
    acceptRate: rows.length > 0 ? accepted / rows.length : 0,
    avgLatencyMs: latencies.length > 0 ? Math.round(sum / latencies.length) : null,
  }
}

function countLearned(): Pick<InputInsightsSummary, 'phraseCount' | 'sampleCount'> {
  return { phraseCount: countRows(personalPhrases), sampleCount: countRows(typingSamples) }
}

function getDisplayScaleFactor(): number {
  try {
    return screen.getPrimaryDisplay().scaleFactor || 1
  } catch {
    return 1
  }
}
