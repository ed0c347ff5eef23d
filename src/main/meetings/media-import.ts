import { randomUUID } from 'node:crypto'
import { renameSync } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { FileTranscriptionResult, MeetingSessionDetail } from '../../shared/meetings/meetings.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingSessions } from '../data/tables.ts'
import { configGet } from '../settings/config-service.ts'
import { whileBusy } from '../system/atomic-file.ts'
import { buildImportedMeetingTranscript } from './imported-recording.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { loadSessionDetail } from './meeting-records.ts'

/** Of the sound whose meeting isn't stored yet. The next import replaces what a killed one left. */
const UNFINISHED = 'import'

export interface FileTranscriber {
  cancel(): void
  startTranscription(
    filePath: string,
    language: string | undefined,
    options: { saveToHistory: boolean; onConverted(wavPath: string): Promise<void> },
  ): Promise<FileTranscriptionResult>
}

/** Makes a finished meeting of an audio or video file, with the file's sound as its recording. */
export async function importRecording(
  transcriber: FileTranscriber,
  filePath: string,
  language?: string,
): Promise<MeetingSessionDetail> {
  const release = getMeetingModeService().claimForImport(() => transcriber.cancel())
  let hasAccountChanged = false
  const stopWatching = onAccountScopeChanged(() => {
    hasAccountChanged = true
  })
  const assertSameAccount = () => {
    if (!hasAccountChanged) return
    throw new VyraError(ErrorCode.FileTranscriptionCancelled, 'Account changed during meeting import').because(
      'meetings.failure.account',
    )
  }
  const id = randomUUID()
  const audioPath = meetingAudioFilePathSync(id)
  const unfinishedPath = join(dirname(audioPath), UNFINISHED)
  try {
    const result = await transcriber.startTranscription(filePath, language, {
      saveToHistory: false,
      async onConverted(wavPath) {
        assertSameAccount()
        await mkdir(dirname(audioPath), { recursive: true })
        await copyFile(wavPath, unfinishedPath)
        assertSameAccount()
      },
    })
    assertSameAccount()
    const { title, rawTranscript, durationMs } = buildImportedMeetingTranscript(result)
    if (!rawTranscript) {
      throw new VyraError(ErrorCode.MeetingProcessingFailed, '파일에서 인식된 발화가 없습니다').because(
        'meetings.failure.nothingSaid',
        { file: basename(filePath) },
      )
    }
    whileBusy(() => renameSync(unfinishedPath, audioPath))
    try {
      assertSameAccount()
      insertImportedMeeting({ id, title, rawTranscript, durationMs, sttLatencyMs: result.processingTimeMs })
    } catch (thrown) {
      await rm(audioPath, { force: true }).catch(() => {})
      throw thrown
    }
  } finally {
    release()
    stopWatching()
    await rm(unfinishedPath, { force: true }).catch(() => {})
  }
  syncQueue.pushOne('meetings', id, [])
  syncQueue.pushOne('meeting_audio', id)
  const detail = loadSessionDetail(id)
  if (!detail) throw new VyraError(ErrorCode.MeetingSessionNotFound, '가져온 회의를 다시 읽지 못했습니다')
  getMeetingModeService().emit('session-completed', detail)
  return detail
}

function insertImportedMeeting(
  meeting: Pick<typeof meetingSessions.$inferInsert, 'id' | 'title' | 'rawTranscript' | 'sttLatencyMs'> & {
    durationMs: number
  },
): void {
  const endedAt = Date.now()
  getDatabase()
    .insert(meetingSessions)
    .values({
      ...meeting,
      status: 'completed',
      startedAt: Math.max(0, endedAt - meeting.durationMs),
      endedAt,
      sttModel: configGet('sttModelId'),
      createdAt: endedAt,
      updatedAt: endedAt,
    })
    .run()
}
