import { and, count, desc, eq, gte, lt, type SQL, sql, sum } from 'drizzle-orm'
import type { HistoryStatsSummary } from '../../shared/records/types.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import { getDatabase } from '../data/database.ts'
import { history } from '../data/tables.ts'

/** Consecutive days up to today; a user who has not dictated yet today keeps yesterday's streak. */
export function computeStreakDays(dayKeys: Iterable<string>, now = new Date()): number {
  const days = new Set(dayKeys)
  const today = startOfDay(now)
  let day = days.has(localDayKey(today)) ? today : dayBefore(today)
  let streak = 0
  for (; days.has(localDayKey(day)); day = dayBefore(day)) streak++
  return streak
}

export function readHistoryStats(): HistoryStatsSummary {
  const now = new Date()
  const isCompleted = eq(history.status, 'completed')
  const today = totals(and(isCompleted, gte(history.createdAt, startOfDay(now).getTime())))
  const all = totals(isCompleted)
  return {
    totalRecordingTimeMs: all.seconds * 1000,
    totalWordCount: all.words,
    totalSessionCount: all.sessions,
    todayRecordingTimeMs: today.seconds * 1000,
    todayWordCount: today.words,
    todaySessionCount: today.sessions,
    streakDays: computeStreakDays(recentCompletedDays(now), now),
  }
}

function totals(condition: SQL | undefined): { sessions: number; seconds: number; words: number } {
  const row = getDatabase()
    .select({ sessions: count(), seconds: sum(history.duration), words: sum(history.wordCount) })
    .from(history)
    .where(condition)
    .get()
  return { sessions: row?.sessions ?? 0, seconds: Number(row?.seconds ?? 0), words: Number(row?.words ?? 0) }
}

/**
 * From today back to the first gap, which ends any streak. It leaps from day to day along the index,
 * because dating every entry takes half a second.
 */
function* recentCompletedDays(now: Date): Generator<string> {
  const latest = getDatabase()
    .select({ createdAt: history.createdAt })
    .from(history)
    .where(and(eq(history.status, 'completed'), lt(history.createdAt, sql.placeholder('before'))))
    .orderBy(desc(history.createdAt))
    .limit(1)
    .prepare()
  let entry = latest.get({ before: new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1).getTime() })
  while (entry) {
    const day = startOfDay(new Date(entry.createdAt))
    yield localDayKey(day)
    entry = latest.get({ before: day.getTime() })
    if (entry && entry.createdAt < dayBefore(day).getTime()) return
  }
}

function startOfDay(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate())
}

function dayBefore(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - 1)
}
