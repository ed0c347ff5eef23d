import { eq, inArray } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { STORED_FAILURES } from '../../shared/meetings/stored-failures.ts'
import { getDatabase, isDatabaseOpen } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import type { LocalRecordingLedger } from './local-recording-ledger.ts'

const log = getLogger('MeetingModeService')

export function isRecoverableMeeting(
  row: { id: string; rawTranscript: string | null },
  ledger: LocalRecordingLedger,
): boolean {
  return Boolean(row.rawTranscript?.trim()) || ledger.isLocal(row.id)
}

/** Ends what an earlier run of the program could not end. Answers how many meetings that were. */
export function closeInterruptedMeetings(ledger: LocalRecordingLedger, liveMeetingId: string | undefined): number {
  if (!isDatabaseOpen()) return 0
  const open = getDatabase()
    .select()
    .from(meetingSessions)
    .where(inArray(meetingSessions.status, ['recording', 'processing']))
    .all()
  const interrupted = open.filter((row) => row.id !== liveMeetingId && isRecoverableMeeting(row, ledger))
  for (const row of interrupted) {
    const endedAt = row.endedAt ?? row.updatedAt
    const hasTranscript = Boolean(row.rawTranscript?.trim())
    getDatabase()
      .update(meetingSessions)
      .set({
        status: hasTranscript ? 'completed' : 'error',
        // Written again for the search, which has not heard of it yet.
        rawTranscript: row.rawTranscript,
        endedAt,
        durationMs: row.durationMs ?? Math.max(0, endedAt - row.startedAt),
        errorMessage: hasTranscript ? row.errorMessage : (row.errorMessage ?? STORED_FAILURES.interrupted),
        updatedAt: Date.now(),
      })
      .where(eq(meetingSessions.id, row.id))
      .run()
    syncQueue.pushOne('meetings', row.id)
    clearMark(ledger, row.id)
  }
  if (interrupted.length > 0) log.warn(`중단된 회의 ${interrupted.length}건을 정리했다`)
  return interrupted.length
}

export function clearMark(ledger: LocalRecordingLedger, meetingId: string): void {
  try {
    ledger.clear(meetingId)
  } catch (thrown) {
    log.warn(`로컬 녹음 표식 정리 실패: ${causeOf(thrown)}`)
  }
}
