import { inArray } from 'drizzle-orm'
import { causeOf } from '../../../shared/errors.ts'
import {
  cutStretches,
  type RecordingGaps,
  TO_THE_END,
  withoutEmptyGaps,
} from '../../../shared/meetings/recording-gaps.ts'
import { STORED_FAILURES } from '../../../shared/meetings/stored-failures.ts'
import { getDatabase, isDatabaseOpen } from '../../data/database.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { meetingSessions } from '../../data/tables.ts'
import { getLogger } from '../../system/logger.ts'
import { completeSound } from '../meeting-audio.ts'
import type { MeetingRow } from '../meeting-records.ts'
import type { LocalRecordingLedger } from './local-recording-ledger.ts'
import { updateMeeting } from './recording-rows.ts'

const log = getLogger('MeetingModeService')

/**
 * Ends what an earlier run of the program on this computer could not end. What another one records may still go on,
 * whatever words have arrived. Answers how many meetings that were.
 */
export function closeInterruptedMeetings(ledger: LocalRecordingLedger, liveMeetingId: string | undefined): number {
  if (!isDatabaseOpen()) return 0
  const open = getDatabase()
    .select()
    .from(meetingSessions)
    .where(inArray(meetingSessions.status, ['recording', 'processing']))
    .all()
  const interrupted = open.filter((row) => row.id !== liveMeetingId && ledger.isLocal(row.id))
  for (const row of interrupted) closeMeeting(row, ledger)
  if (interrupted.length > 0) log.warn(`중단된 회의 ${interrupted.length}건을 정리했다`)
  return interrupted.length
}

function closeMeeting(row: MeetingRow, ledger: LocalRecordingLedger): void {
  const soundMs = findSound(row.id)
  const endedAt = row.endedAt ?? Math.max(row.updatedAt, row.startedAt + Math.round(soundMs))
  const durationMs = row.durationMs ?? Math.max(0, endedAt - row.startedAt)
  const gaps = gapsAfterEnd(row, soundMs, durationMs)
  const hasWords = Boolean(row.rawTranscript?.trim() || gaps?.words)
  updateMeeting(row.id, {
    status: hasWords ? 'completed' : 'error',
    // Written again for the search, which has not heard of it yet.
    rawTranscript: row.rawTranscript,
    endedAt,
    durationMs,
    errorMessage: hasWords ? row.errorMessage : (row.errorMessage ?? STORED_FAILURES.interrupted),
    gaps,
  })
  syncQueue.pushOne('meetings', row.id)
  if (soundMs > 0) syncQueue.pushOne('meeting_audio', row.id)
  clearMark(ledger, row.id)
}

function gapsAfterEnd(
  { status, gaps, rawTranscript }: MeetingRow,
  soundMs: number,
  durationMs: number,
): RecordingGaps | null {
  // Killed before its first checkpoint, it has no words at all.
  const { words = rawTranscript ? [] : [[0, TO_THE_END] as const], disk = [], microphone = [] } = gaps ?? {}
  return withoutEmptyGaps({
    isCutOff: status === 'recording',
    words: cutStretches(words, soundMs),
    disk: cutStretches(disk, durationMs),
    microphone: cutStretches(microphone, durationMs),
  })
}

function findSound(meetingId: string): number {
  try {
    return completeSound(meetingId)
  } catch (thrown) {
    log.warn(`회의 오디오 복구 실패: ${causeOf(thrown)}`)
    return 0
  }
}

export function clearMark(ledger: LocalRecordingLedger, meetingId: string): void {
  try {
    ledger.clear(meetingId)
  } catch (thrown) {
    log.warn(`로컬 녹음 표식 정리 실패: ${causeOf(thrown)}`)
  }
}
