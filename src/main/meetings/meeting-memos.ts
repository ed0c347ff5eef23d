import { randomUUID } from 'node:crypto'
import { eq } from 'drizzle-orm'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingMemos } from '../data/tables.ts'
import { findMeeting } from './meeting-records.ts'

export function insertMemo(memo: MeetingMemo): void {
  getDatabase().insert(meetingMemos).values(memo).run()
}

/** A blank note is deleted. Answers nothing when there is none. */
export function updateMemo(id: string, content: string): MeetingMemo | null {
  const text = content.trim()
  const isThere = eq(meetingMemos.id, id)
  if (!text) {
    getDatabase().transaction((database) => {
      if (database.delete(meetingMemos).where(isThere).run().changes > 0) syncQueue.pushDelete('meeting_memos', id)
    })
    emptyWriteAheadLog()
    return null
  }
  const [memo] = getDatabase()
    .update(meetingMemos)
    .set({ content: text, updatedAt: Date.now() })
    .where(isThere)
    .returning()
    .all()
  if (!memo) return null
  syncQueue.pushOne('meeting_memos', id, ['content'])
  const { revision: _, updatedAt: __, ...shown } = memo
  return shown
}

/** Stands at the meeting's end. Without a meeting's id it is for the one that was recorded last. */
export function memoForFinishedMeeting(
  content: string,
  meetingId: string | undefined,
  lastRecordedId: string | undefined,
): MeetingMemo | undefined {
  const sessionId = meetingId ?? lastRecordedId
  const meeting = sessionId === undefined ? undefined : findMeeting(sessionId)
  if (!meeting) {
    if (meetingId === undefined) return undefined
    throw new VyraError(ErrorCode.MeetingSessionNotFound, `회의 세션을 찾을 수 없습니다: ${meetingId}`)
  }
  const { id, startedAt, endedAt, durationMs } = meeting
  const timestampMs = durationMs ?? (endedAt === null ? 0 : Math.max(0, endedAt - startedAt))
  return { id: randomUUID(), sessionId: id, content, timestampMs, createdAt: Date.now() }
}
