import type { EventEmitter } from 'node:events'
import { rm } from 'node:fs/promises'
import { AudioState, RecognitionState, TIMING } from '../../shared/constants.ts'
import type { DictationMode, ZaredSession, ZaredStateSnapshot } from '../../shared/dictation/session.ts'
import { causeOf, ErrorCode, type VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationPorts } from './dictation-ports.ts'
import type { PartialPreviews } from './partial-previews.ts'
import type { RunCapture } from './run-capture.ts'
import type { SessionRun } from './session-run.ts'
import type { CancelReason, ZaredEvents } from './zared-events.ts'

/** The live parts of one run that its data does not hold. */
interface RunParts {
  capture: RunCapture
  previews: PartialPreviews
}

const TERMINAL_STATES: readonly RecognitionState[] = [
  RecognitionState.COMPLETED,
  RecognitionState.CANCELLED,
  RecognitionState.ERROR,
  RecognitionState.DESTROYED,
]

const log = getLogger('ZaredModeService')

/**
 * The one session that there is at a time, with its states and its three ends: completed, cancelled,
 * or with an error. Whoever ends a run that has ended already changes nothing.
 */
export class CurrentSession {
  readonly #ports: DictationPorts
  readonly #events: EventEmitter<ZaredEvents>
  #session: ZaredSession | null = null
  #run: SessionRun | null = null
  parts: RunParts | null = null
  #recognitionState: RecognitionState = RecognitionState.IDLE
  #audioState: AudioState = AudioState.IDLE

  constructor(ports: DictationPorts, events: EventEmitter<ZaredEvents>) {
    this.#ports = ports
    this.#events = events
  }

  get session(): ZaredSession | null {
    return this.#session
  }

  get run(): SessionRun | null {
    return this.#run
  }

  get isActive(): boolean {
    return this.#session !== null && !TERMINAL_STATES.includes(this.#recognitionState)
  }

  get snapshot(): ZaredStateSnapshot {
    return {
      recognitionState: this.#recognitionState,
      audioState: this.#audioState,
      sessionId: this.#session?.id ?? null,
      recordingStartedAt: this.#session?.startedAt ?? null,
    }
  }

  is(run: SessionRun): boolean {
    return this.#run === run && !run.controller.signal.aborted
  }

  begin(run: SessionRun, mode: DictationMode): void {
    this.#run = run
    this.#session = {
      id: run.id,
      mode,
      startedAt: Date.now(),
      recognitionState: this.#recognitionState,
      audioState: this.#audioState,
      audioBufferDurationMs: 0,
      transcription: '',
      processedText: null,
      accidentalPress: false,
      screenContext: null,
    }
    this.setRecognitionState(RecognitionState.PREPARING)
    this.#events.emit('session-started', { session: this.#session })
  }

  /** Nothing of what comes into a password field: a program that is killed would leave it behind. */
  async save(run: SessionRun, audio: Uint8Array): Promise<string | null> {
    return (await this.#ports.output.isSecret()) ? null : this.#ports.recordings.save(run.id, audio)
  }

  /** Answers whether the text is to be inserted now. */
  async completeSession(run: SessionRun, session: ZaredSession, finalText: string): Promise<boolean> {
    // Saved before anyone hears of the completion, so that a record never names a missing recording.
    const audioPath = (await run.savedRecording) ?? null
    if (!this.is(run)) return false
    run.savedRecording = null
    log.info(`Session completed: ${run.id} (${finalText.length} characters)`)
    this.setRecognitionState(RecognitionState.COMPLETED)
    this.setAudioState(AudioState.STOPPED)
    const willInsert = this.#ports.output.isAutomatic() && finalText !== ''
    this.#events.emit('session-completed', { session: { ...session }, finalText, audioPath, willInsert })
    this.#end(run)
    return willInsert
  }

  cancel(reason: CancelReason): void {
    const run = this.#run
    const session = this.#session
    if (!run || !session || !this.is(run)) return
    this.setRecognitionState(RecognitionState.CANCELLED)
    this.setAudioState(AudioState.STOPPED)
    log.info(`Session cancelled: ${reason}`)
    this.#events.emit('session-cancelled', { session: { ...session }, reason })
    if (reason === 'timeout') void this.#keepSpeech(run, { ...session }, ErrorCode.STTTranscriptionTimeout)
    this.#end(run)
  }

  fail(run: SessionRun, error: VyraError, { keepsSpeech = false } = {}): void {
    const session = this.#session
    if (!this.is(run) || !session) {
      log.debug(`Ignoring stale session error [${error.code}]: ${error.message}`)
      return
    }
    log.error(`ZaredMode error [${error.code}]: ${error.message}`)
    this.setRecognitionState(RecognitionState.ERROR)
    this.setAudioState(AudioState.STOPPED)
    this.#events.emit('error', { error, session: { ...session } })
    if (keepsSpeech) void this.#keepSpeech(run, { ...session }, error.code)
    this.#end(run)
  }

  /** Ends a session that its speaker didn't cancel; resolves once their words are kept. */
  async interrupt(): Promise<void> {
    const kept =
      this.#run && this.#session
        ? this.#keepSpeech(this.#run, { ...this.#session }, ErrorCode.STTTranscriptionCancelled)
        : undefined
    this.cancel('user')
    await kept
  }

  async destroy(): Promise<void> {
    const interrupted = this.interrupt()
    this.setRecognitionState(RecognitionState.DESTROYED)
    await interrupted
  }

  setRecognitionState(current: RecognitionState): void {
    const previous = this.#recognitionState
    if (previous === current) return
    if (TERMINAL_STATES.includes(previous) && current !== RecognitionState.IDLE) return
    this.#recognitionState = current
    if (this.#session) this.#session.recognitionState = current
    log.debug(`RecognitionState: ${previous} → ${current}`)
    this.#events.emit('recognition-state-changed', { previous, current })
  }

  setAudioState(current: AudioState): void {
    const previous = this.#audioState
    if (previous === current) return
    this.#audioState = current
    if (this.#session) this.#session.audioState = current
    log.debug(`AudioState: ${previous} → ${current}`)
    this.#events.emit('audio-state-changed', { previous, current })
  }

  /** The recogniser or the model failed, the speaker did not: their words stay, as a failed record. */
  async #keepSpeech(run: SessionRun, session: ZaredSession, errorCode: number): Promise<void> {
    if (session.audioBufferDurationMs < TIMING.MIN_AUDIO_DURATION) return
    const audio = run.audio.release()
    if (!audio) return
    const saved = run.savedRecording
    run.savedRecording = null
    try {
      const audioPath = (await saved) ?? (await this.save(run, audio))
      await this.#ports.keepFailedDictation({ session, errorCode, audioPath })
    } catch (thrown) {
      log.error(`A failed dictation could not be kept: ${causeOf(thrown)}`)
    } finally {
      audio.fill(0)
    }
  }

  async #discardRecording(run: SessionRun): Promise<void> {
    const path = await run.savedRecording
    if (path) await rm(path, { force: true }).catch((thrown) => log.warn(`A recording stays: ${causeOf(thrown)}`))
  }

  #end(run: SessionRun): void {
    run.controller.abort()
    clearTimeout(run.sttWaitTimer)
    run.audio.wipe()
    void this.#discardRecording(run)
    if (this.#run !== run) return
    this.parts?.previews.stop()
    void this.parts?.capture.release()
    this.#run = null
    this.parts = null
    this.setRecognitionState(RecognitionState.IDLE)
    this.setAudioState(AudioState.IDLE)
    this.#session = null
  }
}
