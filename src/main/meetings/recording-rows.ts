import { eq } from 'drizzle-orm'
import { STORED_FAILURES } from '../../shared/meetings/stored-failures.ts'
import { buildTranscriptFromSegments } from '../../shared/meetings/transcript-lines.ts'
import { getDatabase } from '../data/database.ts'
import { withoutIndexing } from '../data/search-index.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import type { MeetingRecordingSnapshot } from './meeting-recording-session.ts'
import { findMeeting, updateTranscript } from './meeting-records.ts'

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
export function checkpointTranscript(id: string, rawTranscript: string): void {
  withoutIndexing(getDatabase().$client, 'meeting_sessions', () => updateMeeting(id, { rawTranscript }))
}

/** A recording without a word is a failure only when something kept the words from being recognised. */
export function saveRecordedMeeting(
  { id, startedAt, endedAt, durationMs, segments, audioSavedToDisk, pcmByteLength }: MeetingRecordingSnapshot,
  { isInterrupted, hadCaptionFailures }: RecordingOutcome,
): void {
  const rawTranscript = buildTranscriptFromSegments(segments, startedAt)
  const hasFailed = !rawTranscript.trim() && (isInterrupted || hadCaptionFailures)
  updateMeeting(id, {
    status: hasFailed ? 'error' : 'completed',
    rawTranscript,
    endedAt,
    durationMs,
    sttModel: configGet('sttModelId'),
    ...(hasFailed && { errorMessage: isInterrupted ? STORED_FAILURES.interrupted : STORED_FAILURES.transcription }),
  })
  syncQueue.pushOne('meetings', id)
  if (!audioSavedToDisk) return
  syncQueue.pushOne('meeting_audio', id)
  log.info(`회의 오디오 저장(디스크 스트리밍): ${meetingAudioFilePathSync(id)} (${pcmByteLength}B)`)
}

/** Of a recording that was saved without waiting for them; its lines may have been corrected since. */
export function saveLastWords(snapshot: MeetingRecordingSnapshot): void {
  const saved = findMeeting(snapshot.id)
  saveRecordedMeeting(snapshot, { isInterrupted: false, hadCaptionFailures: false })
  if (!saved?.editedTranscript || !saved.rawTranscript) return
  const rawTranscript = buildTranscriptFromSegments(snapshot.segments, snapshot.startedAt)
  if (!rawTranscript.startsWith(saved.rawTranscript)) return
  updateTranscript(snapshot.id, saved.editedTranscript + rawTranscript.slice(saved.rawTranscript.length))
}
