import { EventEmitter } from 'node:events'
import { existsSync, rmSync, statSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { app } from 'electron'
import { SUPPORTED_MEDIA_EXTENSIONS } from '../../shared/constants.ts'
import { ErrorCode, errorFrom, VyraError, wrapError } from '../../shared/errors.ts'
import type {
  FileTranscriptionProgress,
  FileTranscriptionResult,
  FileTranscriptionState,
  FileTranscriptionStateInfo,
} from '../../shared/meetings/meetings.ts'
import { joinTexts } from '../../shared/typing/text/joined-texts.ts'
import { countLexicalWords } from '../../shared/typing/text/lexical-words.ts'
import { findCut } from '../audio/speech-pauses.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../audio/wav.ts'
import { currentAccountScope } from '../data/account-scope.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { recordNowOrLater } from '../records/held-records.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { configGet } from '../settings/config-service.ts'
import { letSpeakerGoFirst } from '../speech/speaker-first.ts'
import { getLogger } from '../system/logger.ts'
import { getFfmpegPath } from '../system/paths.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { type ChunkSpeech, ChunkTranscriber } from './chunk-transcriber.ts'
import { CHUNK_DURATION_SEC, countChunks } from './ffmpeg-media.ts'
import { AFCONVERT } from './mac-media.ts'
import {
  beginJob,
  cancelled,
  convert,
  extractChunk,
  type FileTranscriptionJob,
  killAll,
  readDuration,
  removeAbandoned,
  stopIfCancelled,
} from './transcription-job.ts'

const MAX_FILE_SIZE_BYTES = 2_147_483_648
/** With less of it the file's sound has ended, whatever length it was said to have. */
const SHORTEST_WHOLE_CHUNK_SEC = CHUNK_DURATION_SEC - 1

const log = getLogger('FileTranscriptionService')

interface FileTranscriptionOptions {
  saveToHistory?: boolean
  /** Gets the sound as a WAV file, which is gone when the job ends; the job waits for it. */
  onConverted?(wavPath: string): Promise<void>
}

export interface FfmpegLocator {
  /** The bare name "ffmpeg" means that there is no copy of our own. */
  locate(): string
  /** Downloads one. */
  provision(): Promise<string>
}

const defaultFfmpegLocator: FfmpegLocator = {
  locate: getFfmpegPath,
  provision: () => getRuntimeProvisioner().ensure('ffmpeg'),
}

interface FileTranscriptionEvents {
  'state-changed': [FileTranscriptionState]
  progress: [FileTranscriptionProgress]
  complete: [FileTranscriptionResult]
  failure: [VyraError]
  /** The record of a finished one has to wait. */
  unrecorded: [VyraError]
}

/** Turns one audio or video file at a time into text. */
export class FileTranscriptionService extends EventEmitter<FileTranscriptionEvents> {
  readonly #ffmpeg: FfmpegLocator
  readonly #speech: ChunkSpeech | undefined
  #state: FileTranscriptionState = 'idle'
  #job: FileTranscriptionJob | null = null
  #progress: FileTranscriptionProgress | null = null

  constructor(ffmpeg: FfmpegLocator = defaultFfmpegLocator, speech?: ChunkSpeech) {
    super()
    this.#ffmpeg = ffmpeg
    this.#speech = speech
  }

  get state(): FileTranscriptionState {
    return this.#state
  }

  getStateInfo(): FileTranscriptionStateInfo {
    return { state: this.#state, jobId: this.#job?.id ?? null, progress: this.#progress }
  }

  async startTranscription(
    filePath: string,
    language: string = configGet('sttLanguage'),
    options: FileTranscriptionOptions = {},
  ): Promise<FileTranscriptionResult> {
    if (this.#state !== 'idle') {
      throw new VyraError(ErrorCode.FileTranscriptionChunkFailed, 'Transcription already in progress').because(
        'error.inUse',
      )
    }
    requireSupported(filePath)
    const job = beginJob()
    this.#job = job
    this.#progress = null
    this.#enter(job, 'converting')
    try {
      const result = await this.#transcribe(job, filePath, language, options)
      this.#enter(job, 'completed')
      safeSendToRenderer('fileTranscription:complete', result)
      this.emit('complete', result)
      return result
    } catch (thrown) {
      throw this.#fail(job, thrown)
    } finally {
      await this.#cleanUp(job)
    }
  }

  /** A new job may start at once. */
  cancel(): void {
    const job = this.#job
    if (!job) return
    job.cancelled = true
    job.cancellation.reject(cancelled())
    killAll(job)
    this.#job = null
    this.#progress = null
    this.#setState('idle')
    log.info(`File transcription cancelled: ${job.id}`)
  }

  dispose(): void {
    const job = this.#job
    this.cancel()
    if (job) rmSync(job.tempFolder, { recursive: true, force: true })
    this.removeAllListeners()
  }

  async #transcribe(
    job: FileTranscriptionJob,
    filePath: string,
    language: string,
    { saveToHistory, onConverted }: FileTranscriptionOptions,
  ): Promise<FileTranscriptionResult> {
    const startedAt = Date.now()
    const account = currentAccountScope()
    await mkdir(job.tempFolder, { recursive: true, mode: 0o700 })
    const wav = join(job.tempFolder, 'audio.wav')
    const ffmpeg = await Promise.race([this.#resolveFfmpegExecutable(), job.cancellation.promise])
    await convert(job, ffmpeg, filePath, wav)
    await onConverted?.(wav)
    stopIfCancelled(job)
    const totalDurationSec = await readDuration(wav)

    this.#enter(job, 'transcribing')
    const transcriber = new ChunkTranscriber(language, this.#speech)
    let startSec = 0
    for (let currentChunk = 1; startSec < totalDurationSec; currentChunk++) {
      stopIfCancelled(job)
      const sound = await extractChunk(job, ffmpeg, wav, startSec)
      const isLast = startSec + CHUNK_DURATION_SEC >= totalDurationSec || secondsOf(sound) < SHORTEST_WHOLE_CHUNK_SEC
      const pcm = isLast ? sound : sound.subarray(0, findCut(sound))
      const endSec = isLast ? totalDurationSec : startSec + secondsOf(pcm)
      const totalChunks = currentChunk + countChunks(totalDurationSec - endSec)
      await Promise.race([letSpeakerGoFirst(), job.cancellation.promise])
      const recognised = transcriber.add(pcm, startSec, `${currentChunk}/${totalChunks}`)
      const currentText = await Promise.race([recognised, job.cancellation.promise])
      stopIfCancelled(job)
      const percent = Math.round((endSec / totalDurationSec) * 100)
      this.#advance({ jobId: job.id, currentChunk, totalChunks, percent, currentText })
      startSec = endSec
    }
    const result: FileTranscriptionResult = {
      jobId: job.id,
      filePath,
      // Macs write Korean names letter by letter, and nobody's search would find them.
      fileName: basename(filePath).normalize('NFC'),
      fullText: joinTexts(transcriber.texts),
      segments: transcriber.segments,
      totalDurationSec,
      processingTimeMs: Date.now() - startedAt,
    }
    // What one account's file says is no record of the next.
    if (saveToHistory !== false && result.fullText && currentAccountScope() === account) this.#record(result)
    return result
  }

  #record({ jobId, fullText, filePath, totalDurationSec, processingTimeMs }: FileTranscriptionResult): void {
    try {
      recordNowOrLater(jobId, (createdAt) =>
        getHistoryService().create({
          originalText: fullText,
          mode: 'file-transcription',
          status: 'completed',
          audioLocalPath: filePath,
          duration: totalDurationSec,
          wordCount: countLexicalWords(fullText),
          sttModel: configGet('sttModelId'),
          sttLatencyMs: processingTimeMs,
          appVersion: app.getVersion(),
          createdAt,
        }),
      )
      safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
    } catch (thrown) {
      const error = wrapError(thrown, ErrorCode.DBWriteFailed)
      log.warn(`A transcribed file is not in the records yet: ${error.message}`)
      this.emit('unrecorded', error)
    }
  }

  async #resolveFfmpegExecutable(): Promise<string> {
    const located = this.#ffmpeg.locate()
    if (located !== 'ffmpeg') return located
    if (existsSync(AFCONVERT)) return AFCONVERT
    log.info('ffmpeg이 없습니다 — 자동 다운로드를 시작합니다')
    try {
      return await this.#ffmpeg.provision()
    } catch (thrown) {
      log.warn('ffmpeg 자동 다운로드 실패 — 시스템 PATH의 ffmpeg으로 시도합니다:', thrown)
      return located
    }
  }

  #advance(progress: FileTranscriptionProgress): void {
    this.#progress = progress
    safeSendToRenderer('fileTranscription:progress', progress)
    this.emit('progress', progress)
  }

  #fail(job: FileTranscriptionJob, thrown: unknown): VyraError {
    // Whoever waits for the sound may end the job as well, and has a reason.
    if (thrown instanceof VyraError && thrown.code === ErrorCode.FileTranscriptionCancelled) return thrown
    if (job.cancelled) return cancelled()
    const error = thrown instanceof VyraError ? thrown : errorFrom(thrown, ErrorCode.FileTranscriptionChunkFailed)
    this.#enter(job, 'error')
    safeSendToRenderer('fileTranscription:error', error.toJSON())
    this.emit('failure', error)
    return error
  }

  async #cleanUp(job: FileTranscriptionJob): Promise<void> {
    killAll(job)
    try {
      await rm(job.tempFolder, { recursive: true, force: true, maxRetries: 3 })
    } catch (thrown) {
      log.warn('Failed to cleanup temp dir:', thrown)
    }
    if (this.#job !== job) return
    this.#job = null
    this.#progress = null
    this.#state = 'idle'
  }

  /** A job that was cancelled has no say any more. */
  #enter(job: FileTranscriptionJob, state: FileTranscriptionState): void {
    if (this.#job === job) this.#setState(state)
  }

  #setState(state: FileTranscriptionState): void {
    this.#state = state
    this.emit('state-changed', state)
  }
}

let service: FileTranscriptionService | undefined

export function getFileTranscriptionService(): FileTranscriptionService {
  if (!service) {
    const created = new FileTranscriptionService()
    getShutdownRegistry().register({ name: 'file-transcription', dispose: () => created.dispose() })
    service = created
    removeAbandoned().catch((thrown) => log.warn('Failed to cleanup temp dir:', thrown))
  }
  return service
}

const secondsOf = (pcm: Uint8Array) => pcm.length / PCM16_MONO_16K_BYTES_PER_SECOND
function requireSupported(filePath: string): void {
  const extension = extname(filePath).toLowerCase()
  if (!SUPPORTED_MEDIA_EXTENSIONS.includes(extension.slice(1))) {
    throw new VyraError(ErrorCode.FileTranscriptionInvalidFormat, `Unsupported format: ${extension}`)
  }
  // At once: a second start must not pass while this one waits for the disk.
  if (statSync(filePath).size > MAX_FILE_SIZE_BYTES) {
    throw new VyraError(ErrorCode.FileTranscriptionFileTooLarge, 'File exceeds 2GB limit')
  }
}
