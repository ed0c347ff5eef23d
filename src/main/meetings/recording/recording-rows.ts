import { eq } from 'drizzle-orm'
import { withoutEmptyGaps } from '../../../shared/meetings/recording-gaps.ts'
import { STORED_FAILURES } from '../../../shared/meetings/stored-failures.ts'
import { getDatabase } from '../../data/database.ts'
import { withoutIndexing } from '../../data/search-index.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { meetingSessions } from '../../data/tables.ts'
import { configGet } from '../../settings/config-service.ts'
import { getLogger } from '../../system/logger.ts'
import { meetingAudioFilePathSync } from '../meeting-audio.ts'
import type { MeetingRecordingSnapshot } from './meeting-recording-session.ts'

const log = getLogger('MeetingModeService')

export type MeetingChanges = Partial<typeof meetingSessions.$inferInsert>

export interface RecordingOutcome {
  isInterrupted: boolean
  hadCaptionFailures: boolean
}

export function insertRecordingMeeting(id: string, startedAt: number): void {
  getDatabase()
    .insert(meetingSessions)
    .values({ id, status: 'recording', startedAt, createdAt: startedAt, updatedAt: startedAt })
    .run()
}

export function updateMeeting(id: string, changes: MeetingChanges): void {
  getDatabase()
    .update(meetingSessions)
    .set({ ...changes, updatedAt: Date.now() })
    .where(eq(meetingSessions.id, id))
    .run()
}

/** The search finds the lines once the recording is saved. */
export function checkpointRecording(id: string, changes: MeetingChanges): void {
  withoutIndexing(getDatabase().$client, 'meeting_sessions', () => updateMeeting(id, changes))
}

export function wordsOf({ rawTranscript, editedTranscript, gaps }: MeetingRecordingSnapshot): MeetingChanges {
  return { rawTranscript, editedTranscript, gaps: withoutEmptyGaps(gaps) }
}

/** A recording without a word is a failure only when something kept the words from being recognised for good. */
export function saveRecordedMeeting(
  snapshot: MeetingRecordingSnapshot,
  { isInterrupted, hadCaptionFailures }: RecordingOutcome,
): void {
  const { id, endedAt, durationMs, audioSavedToDisk, pcmByteLength } = snapshot
  const words = wordsOf(snapshot)
  const hasWords = Boolean(words.rawTranscript?.trim() || words.gaps?.words)
  const hasFailed = !hasWords && (isInterrupted || hadCaptionFailures)
  updateMeeting(id, {
    ...words,
    status: hasFailed ? 'error' : 'completed',
    endedAt,
    durationMs,
    sttModel: configGet('sttModelId'),
    errorMessage: hasFailed ? STORED_FAILURES[isInterrupted ? 'interrupted' : 'transcription'] : null,
  })
  syncQueue.pushOne('meetings', id)
  if (!audioSavedToDisk) return
  syncQueue.pushOne('meeting_audio', id)
  log.info(`회의 오디오 저장(디스크 스트리밍): ${meetingAudioFilePathSync(id)} (${pcmByteLength}B)`)
}
