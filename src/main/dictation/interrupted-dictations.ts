import { existsSync, statSync } from 'node:fs'
import { eq } from 'drizzle-orm'
import { causeOf, ErrorCode } from '../../shared/errors.ts'
import { type RecordingStore, recordingPath } from '../audio/recording-store.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../audio/wav.ts'
import { getDatabase } from '../data/database.ts'
import { deleteSyncState, listSyncStates, setSyncState } from '../data/sync-state.ts'
import { history } from '../data/tables.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getLogger } from '../system/logger.ts'

/** Keys of the rows that name recordings whose record isn't written yet. */
const WITHOUT_RECORD = 'dictationRecording:'

const log = getLogger('zared-persist')

/** Notes each recording before it is written, so that a killed program leaves none that nobody knows of. */
export function notingRecordings(store: RecordingStore): RecordingStore {
  return {
    save(sessionId, pcm) {
      try {
        setSyncState(WITHOUT_RECORD + sessionId, recordingPath(sessionId))
      } catch (thrown) {
        log.warn(`A recording is not noted: ${causeOf(thrown)}`)
      }
      return store.save(sessionId, pcm)
    },
  }
}

export function forgetRecording(sessionId: string): void {
  deleteSyncState(WITHOUT_RECORD + sessionId)
}

/** Makes failed records of the dictations that an earlier run of the program was killed in. */
export function keepInterruptedDictations(): void {
  for (const { key, value: path, updatedAt } of listSyncStates(WITHOUT_RECORD)) {
    const isRecorded = getDatabase()
      .select({ id: history.id })
      .from(history)
      .where(eq(history.audioLocalPath, path))
      .get()
    if (!isRecorded && existsSync(path)) {
      getHistoryService().create({
        originalText: '',
        mode: 'dictation',
        status: 'error',
        errorCode: String(ErrorCode.STTTranscriptionCancelled),
        duration: statSync(path).size / PCM16_MONO_16K_BYTES_PER_SECOND,
        wordCount: 0,
        audioLocalPath: path,
        createdAt: updatedAt,
      })
    }
    deleteSyncState(key)
  }
}
