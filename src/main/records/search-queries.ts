import { and, count, desc, inArray, or } from 'drizzle-orm'
import { findRows, isAmong } from '../data/contains.ts'
import { getDatabase } from '../data/database.ts'
import { history, meetingMemos, meetingSessions } from '../data/tables.ts'
import type { FoundMeeting, FoundMemo, FoundRecord } from './search-results.ts'

interface SearchMatches {
  /** The newest, up to the limit. */
  records: FoundRecord[]
  meetings: FoundMeeting[]
  /** The newest matching memo of each of these meetings, by the meeting's id. */
  memos: Map<string, FoundMemo>
  total: number
}

/** Finds the newest records and meetings that hold all that is wanted, and counts the others. */
export function executeUnifiedSearchQueries(wanted: readonly string[], limit: number): SearchMatches {
  const database = getDatabase()
  const found = findRows('history', wanted)
  const records = database
    .select()
    .from(history)
    .where(isAmong('history', found))
    .orderBy(desc(history.createdAt))
    .limit(limit)
  const isWantedMemo = isAmong('meeting_memos', findRows('meeting_memos', wanted))
  const withMemo = database.select({ id: meetingMemos.sessionId }).from(meetingMemos).where(isWantedMemo)
  const isWanted = or(
    isAmong('meeting_sessions', findRows('meeting_sessions', wanted)),
    inArray(meetingSessions.id, withMemo),
  )
  const meetings = database
    .select()
    .from(meetingSessions)
    .where(isWanted)
    .orderBy(desc(meetingSessions.startedAt))
    .limit(limit)
    .all()
  const { total } = database.select({ total: count() }).from(meetingSessions).where(isWanted).get() ?? { total: 0 }
  const ids = meetings.map(({ id }) => id)
  const memos = database
    .select()
    .from(meetingMemos)
    .where(and(inArray(meetingMemos.sessionId, ids), isWantedMemo))
    .orderBy(meetingMemos.createdAt)
    .all()
  return {
    records: records.all(),
    meetings,
    // Later entries replace earlier ones, so the newest memo stays.
    memos: new Map(memos.map((memo) => [memo.sessionId, memo])),
    total: found.length + total,
  }
}
