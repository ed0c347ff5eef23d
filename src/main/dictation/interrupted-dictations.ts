import { existsSync, rmSync, statSync } from 'node:fs'
import { eq } from 'drizzle-orm'
import { causeOf, ErrorCode } from '../../shared/errors.ts'
import { completeWav, DiskWavAudioSink, partPathOf } from '../audio/disk-wav-audio-sink.ts'
import { type RecordingStore, recordingPath } from '../audio/recording-store.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND, WAV_HEADER_BYTES } from '../audio/wav.ts'
import { getDatabase } from '../data/database.ts'
import { deleteSyncState, listSyncStates, setSyncState } from '../data/sync-state.ts'
import { history } from '../data/tables.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getLogger } from '../system/logger.ts'
import type { RecordedAudio } from './session-run.ts'

/** Keys of the rows that name recordings whose record isn't written yet. */
const WITHOUT_RECORD = 'dictationRecording:'

const log = getLogger('zared-persist')

/** What is shorter is sooner said again than found in the records. */
const LONG_BYTES = 15 * PCM16_MONO_16K_BYTES_PER_SECOND
const PORTION_BYTES = PCM16_MONO_16K_BYTES_PER_SECOND

/** Notes each recording before it is written, so that a killed program leaves none that nobody knows of. */
export function notingRecordings(store: RecordingStore): RecordingStore {
  return {
    save(sessionId, pcm) {
      note(sessionId)
      return store.save(sessionId, pcm)
    },
  }
}

function note(sessionId: string): void {
  try {
    setSyncState(WITHOUT_RECORD + sessionId, recordingPath(sessionId))
  } catch (thrown) {
    log.warn(`A recording is not noted: ${causeOf(thrown)}`)
  }
}

/** Writes a long dictation down while it is spoken: a program that is killed would else take minutes of it along. */
export class RecordingDraft {
  readonly #sessionId: string
  readonly #isSecret: () => Promise<boolean>
  #file: DiskWavAudioSink | undefined
  #isAsking = false
  #isOver = false

  constructor(sessionId: string, isSecret: () => Promise<boolean>) {
    this.#sessionId = sessionId
    this.#isSecret = isSecret
  }

  async follow(audio: Pick<RecordedAudio, 'bytes' | 'tail'>): Promise<void> {
    if (this.#isAsking || !this.#lacks(audio)) return
    this.#isAsking = true
    if (await this.#isSecret()) this.discard()
    this.#isAsking = false
    if (this.#lacks(audio)) this.#write(audio)
  }

  #lacks({ bytes }: Pick<RecordedAudio, 'bytes'>): boolean {
    return !this.#isOver && bytes >= Math.max(LONG_BYTES, (this.#file?.pcmByteLength ?? 0) + PORTION_BYTES)
  }

  #write(audio: Pick<RecordedAudio, 'bytes' | 'tail'>): void {
    const written = this.#file?.pcmByteLength ?? 0
    try {
      if (!this.#file) note(this.#sessionId)
      this.#file ??= new DiskWavAudioSink(recordingPath(this.#sessionId))
      this.#file.write(audio.tail(audio.bytes - written), written)
    } catch (thrown) {
      this.#isOver = true
      log.warn(`A long dictation is not written down on the way: ${causeOf(thrown)}`)
    }
  }

  discard(): void {
    this.#isOver = true
    this.#file?.discard()
  }
}

export function forgetRecording(sessionId: string): void {
  deleteSyncState(WITHOUT_RECORD + sessionId)
}

/** Makes failed records of the dictations that an earlier run of the program was killed in. */
export function keepInterruptedDictations(): void {
  for (const { key, value: path, updatedAt } of listSyncStates(WITHOUT_RECORD)) {
    completeDraft(path)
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

/** The whole recording may have been written after it, or a part of that. */
function completeDraft(path: string): void {
  const draft = partPathOf(path)
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (sizeOf(draft) > sizeOf(path)) completeWav(path, sizeOf(draft) - WAV_HEADER_BYTES)
  else rmSync(draft, { force: true })
}
