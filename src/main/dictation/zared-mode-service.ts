import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { AudioState, RecognitionState, TIMING } from '../../shared/constants.ts'
import type {
  DictationAction,
  DictationMode,
  ScreenContext,
  ZaredSession,
  ZaredStateSnapshot,
} from '../../shared/dictation/session.ts'
import { causeOf, ErrorCode, errorFrom, VyraError, wrapError } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import { hasSound } from '../audio/audio-level.ts'
import { isMicrophoneOffInWindows } from '../audio/microphone-access.ts'
import { BYTES_PER_MS } from '../audio/wav.ts'
import type { KeyBindingTriggerEvent } from '../keys/binding-trigger.ts'
import { getLogger } from '../system/logger.ts'
import { toggleCaptions } from './caption-toggle.ts'
import { CurrentSession } from './current-session.ts'
import type { DictationPorts } from './dictation-ports.ts'
import { hasNoWords, type ProcessingTask, processRecording, RunEnded } from './dictation-processing.ts'
import { isInformed, routeUsesLlm } from './dictation-route.ts'
import { deriveZaredIntentPhase, resolveZaredIntent, type ZaredGestureKind } from './gesture-intent.ts'
import { PartialPreviews } from './partial-previews.ts'
import { RunCapture } from './run-capture.ts'
import { createSessionRun, type SessionRun } from './session-run.ts'
import type { ZaredEvents } from './zared-events.ts'

interface KeyGesture extends ZaredGestureKind {
  actionId: DictationAction
  isDoublePress: boolean
  pressedAt: number
}

type ZaredGesture = KeyGesture | { type: 'escape' }

const GESTURE_ACTIONS: readonly string[] = ['dictation', 'hands-free', 'command'] satisfies DictationAction[]

const log = getLogger('ZaredModeService')

/**
 * Owns every dictation, from the hotkey to the inserted text. There is one session at a time, and it
 * ends in exactly one way: completed, cancelled, or with an error.
 */
export class ZaredModeService extends EventEmitter<ZaredEvents> {
  readonly #ports: DictationPorts
  readonly #current: CurrentSession
  readonly #inTurn = createQueue()
  #isDisposed = false
  /** When the key went down that ended what began hands-free. */
  #handsFreeEndedAt = Number.NEGATIVE_INFINITY
  #disconnectKeys: () => void = () => undefined

  constructor(ports: DictationPorts) {
    super()
    this.#ports = ports
    this.#current = new CurrentSession(ports, this)
  }

  get currentSession(): ZaredSession | null {
    return this.#current.session
  }

  get isActive(): boolean {
    return this.#current.isActive
  }

  /** Whether it listens without a held key, until one is pressed. */
  get isHandsFree(): boolean {
    const { run, session } = this.#current
    return this.isActive && !run?.stopRequested && (session?.mode === 'hands-free' || run?.actionId === 'command')
  }

  getState(): ZaredStateSnapshot {
    return this.#current.snapshot
  }

  /** A listener that fails keeps neither the others nor the dictation from going on. */
  override emit<Name extends keyof ZaredEvents>(name: Name, ...payload: ZaredEvents[Name]): boolean {
    const listeners = this.rawListeners(name as never)
    for (const listener of listeners) {
      try {
        Reflect.apply(listener, this, payload)
      } catch (thrown) {
        log.error(`A listener of "${String(name)}" failed: ${causeOf(thrown)}`)
      }
    }
    return listeners.length > 0
  }

  connectKeyBindings(): void {
    const { keys } = this.#ports
    const listener = (event: KeyBindingTriggerEvent) => this.handleShortcutTrigger(event)
    keys.on('triggered', listener)
    this.#disconnectKeys = () => keys.off('triggered', listener)
    log.info('Key binding events connected')
  }

  handleShortcutTrigger(event: KeyBindingTriggerEvent): void {
    if (event.actionId === 'caption') {
      if (event.type === 'pressed') void this.#toggleCaptions()
      return
    }
    if (!GESTURE_ACTIONS.includes(event.actionId)) return
    this.#take({
      type: event.type === 'pressed' ? 'press' : 'release',
      mode: event.actionId === 'hands-free' || event.isDoublePress ? 'hands-free' : 'dictation',
      actionId: event.actionId as DictationAction,
      holdMode: event.holdMode,
      isDoublePress: event.isDoublePress,
      pressedAt: event.timestamp - event.durationMs,
    })
  }

  requestEscape(): boolean {
    if (!this.isActive) return false
    this.#take({ type: 'escape' })
    return true
  }

  async startSession(mode: DictationMode, options: { actionId?: DictationAction } = {}): Promise<void> {
    if (this.#isDisposed) return
    if (this.isActive) {
      log.warn('Session already active, ignoring startSession')
      return
    }
    if (this.#captionsAreOn()) {
      // A meeting has captions of its own, which its users never switched on.
      const error =
        this.#ports.meetings.getState() === 'recording'
          ? new VyraError(ErrorCode.MeetingAlreadyRecording, 'Cannot start dictation: meeting mode recording active')
          : new VyraError(ErrorCode.CaptionAlreadyActive, 'Cannot start dictation: caption mode active')
      log.warn(error.message)
      this.emit('error', { error, session: null })
      return
    }

    const actionId = options.actionId ?? (mode === 'hands-free' ? 'hands-free' : 'dictation')
    const run = createSessionRun(randomUUID(), actionId, this.#lookUpWindow())
    this.#current.begin(run, mode)
    log.info(`Session started: ${run.id} (mode: ${mode})`)

    if (this.#ports.speech.isEngineMissing()) {
      this.#current.fail(run, new VyraError(ErrorCode.STTEngineNotInstalled, 'The local speech engine is missing'))
      return
    }
    const missingModel = this.#ports.speech.getMissingModel()
    if (missingModel) {
      this.#current.fail(run, new VyraError(ErrorCode.STTModelNotFound, `STT model not installed: ${missingModel}`))
      return
    }
    if (!this.#current.is(run)) return
    void this.#prepareEngine(run)
    const started = this.#startCapture(run)
    // Only now: its first listener makes a window, and words would be lost meanwhile.
    this.emit('phase', { phase: 'recording', sessionId: run.id })
    await started
  }

  async stopSession(): Promise<void> {
    const { pending } = await this.#requestStop()
    await pending
  }

  cancelSession(): void {
    this.#current.cancel('user')
  }

  /** For what can't go on although its speaker didn't cancel it: resolves once their words are kept. */
  interruptSession(): Promise<void> {
    return this.#current.interrupt()
  }

  /** Keeps the words of a dictation that is going on, too. */
  async dispose(): Promise<void> {
    this.#isDisposed = true
    const kept = this.#current.destroy()
    this.#disconnectKeys()
    this.removeAllListeners()
    log.info('ZaredModeService disposed')
    await kept
  }

  async #toggleCaptions(): Promise<void> {
    const error = await toggleCaptions(this.#ports, this.isActive)
    if (error) this.emit('error', { error, session: null })
  }

  // Gestures

  #take(gesture: ZaredGesture): void {
    this.#inTurn(() => this.#handleGesture(gesture)).catch((thrown) =>
      log.error(`Action processing error: ${causeOf(thrown)}`),
    )
  }

  async #handleGesture(gesture: ZaredGesture): Promise<void> {
    if (gesture.type === 'escape') {
      this.cancelSession()
      return
    }
    // Many end it as they began it, by pressing twice, and the first press was enough.
    const isSoon = gesture.pressedAt - this.#handsFreeEndedAt < 2 * TIMING.DOUBLE_PRESS_DURATION
    if (gesture.type === 'press' && gesture.isDoublePress && isSoon) return
    const phase = deriveZaredIntentPhase(this.isActive, this.#current.run?.stopRequested ?? false)
    if (phase === 'processing' && gesture.type === 'press') this.emit('pressed-too-early')
    const intent = resolveZaredIntent(gesture, phase)
    if (intent.type === 'start') await this.startSession(intent.mode, { actionId: gesture.actionId })
    // Only the microphone's release is waited for: keys pressed during the rest must not start a recording later.
    if (intent.type === 'stop') {
      if (this.#current.session?.mode === 'hands-free') this.#handsFreeEndedAt = gesture.pressedAt
      await this.#requestStop()
    }
  }

  // Recording

  #captionsAreOn(): boolean {
    try {
      return ['active', 'starting'].includes(this.#ports.captions.getState())
    } catch {
      return false
    }
  }

  #lookUpWindow(): Promise<ScreenContext | null> | null {
    const { screen } = this.#ports
    if (!screen.isEnabled()) return null
    return screen.windowContext().catch((thrown) => {
      log.debug(`Screen context capture skipped: ${causeOf(thrown)}`)
      return null
    })
  }

  async #prepareEngine(run: SessionRun): Promise<void> {
    const { speech } = this.#ports
    this.#current.setRecognitionState(RecognitionState.CONNECTING)
    try {
      await speech.ensureReady()
    } catch (thrown) {
      const error = errorFrom(thrown, ErrorCode.STTModelLoadFailed, 'STT initialization failed')
      this.#current.fail(run, error, { keepsSpeech: true })
      return
    }
    if (!this.#current.is(run)) return
    run.sttReady = true
    clearTimeout(run.sttWaitTimer)
    if (!run.transcribing) this.#current.setRecognitionState(RecognitionState.READY)
    log.info(`STT ready (provider: ${speech.getActiveProvider()})`)
    this.#processWhenComplete(run)
  }

  async #startCapture(run: SessionRun): Promise<void> {
    this.#current.setAudioState(AudioState.INITIALIZING)
    const capture = new RunCapture(this.#ports.capture, {
      onData: (audio) => {
        if (!this.#current.is(run) || !this.#current.session) return
        if (run.audio.bytes === 0) this.emit('listening')
        // Others share the frame, and ours is overwritten in the end.
        run.audio.append(Uint8Array.from(audio))
        this.#current.session.audioBufferDurationMs = run.audio.bytes / BYTES_PER_MS
      },
      onLevel: (level) => this.#current.is(run) && this.emit('audio-level', { level }),
      onLost: (reason) => this.#current.is(run) && this.#onMicrophoneLost(run, reason),
    })
    const previews = new PartialPreviews(this.#ports.speech, {
      audio: run.audio,
      language: this.#ports.sttLanguage(),
      isReady: () => this.#current.is(run) && run.sttReady && capture.isStreaming && !run.stopRequested,
      onText: (text) => this.emit('partial-transcript', { text, sessionId: run.id }),
    })
    this.#current.parts = { capture, previews }
    try {
      if (!(await capture.start())) return
    } catch (thrown) {
      this.#current.fail(run, errorFrom(thrown, ErrorCode.AudioCaptureStartFailed, 'Audio capture failed'))
      return
    }
    if (!this.#current.is(run)) return
    this.#current.setAudioState(AudioState.STREAMING)
    log.info('Audio capture started')
    previews.start()
  }

  #onMicrophoneLost(run: SessionRun, reason: string): void {
    log.warn(`Audio capture lost during session (${reason})`)
    if (run.stopRequested) return
    const isUsable = run.audio.bytes > 0 && this.#elapsed() >= TIMING.MIN_AUDIO_DURATION
    if (isUsable) {
      const loss = new VyraError(ErrorCode.AudioCaptureFailed, `The microphone was lost during a dictation (${reason})`)
      this.stopSession().then(
        // Its speaker may not have come to an end. Told before the text, it would be gone with that, unread.
        () => this.emit('error', { error: loss, session: null }),
        (thrown) => log.error(`Stop after a lost microphone failed: ${causeOf(thrown)}`),
      )
      return
    }
    // The recorder starts even where no microphone is plugged in, and ends at once.
    const neverOpened = run.audio.bytes === 0
    const error = neverOpened
      ? soundless(
          ErrorCode.AudioCaptureStartFailed,
          `Audio capture failed: the microphone could not be opened (${reason})`,
        )
      : new VyraError(
          ErrorCode.AudioCaptureFailed,
          `Microphone capture stopped unexpectedly (${reason}). Check the selected microphone.`,
        )
    this.#current.fail(run, error)
  }

  #elapsed(): number {
    return this.#current.run ? Math.round(performance.now() - this.#current.run.startedAt) : 0
  }

  /** Resolves once the microphone is released; `pending` is the work that goes on afterwards. */
  async #requestStop(): Promise<{ pending?: Promise<void> }> {
    const run = this.#current.run
    if (!run || !this.#current.session || !this.isActive) return {}
    if (run.stopRequested) {
      log.info('Stop already requested for this session — ignoring')
      return {}
    }
    run.stopRequested = true
    const elapsed = this.#elapsed()
    if (elapsed < TIMING.MIN_AUDIO_DURATION) {
      this.#current.session.accidentalPress = true
      log.info(`Accidental press detected (${elapsed}ms < ${TIMING.MIN_AUDIO_DURATION}ms)`)
      this.#current.cancel('too-short')
      return {}
    }
    this.#current.setAudioState(AudioState.STOPPED)
    this.#current.parts?.previews.stop()
    await this.#current.parts?.capture.release()
    if (!this.#current.is(run)) return {}
    this.emit('phase', { phase: 'thinking', sessionId: run.id })
    if (this.#needsSelection(run)) this.#captureSelection(run)

    if (run.audio.bytes === 0) {
      // The press was long enough, so its speaker must hear why no text comes.
      const message = 'No audio was recorded. Check your microphone and try again.'
      this.#current.fail(run, soundless(ErrorCode.STTNoAudioData, message))
      return {}
    }
    if (run.sttReady) return { pending: this.#process(run) }
    log.info('Waiting for STT to be ready before transcribing')
    run.sttWaitTimer = setTimeout(() => {
      if (!this.#current.is(run) || run.transcribing) return
      log.warn('STT readiness timeout, cancelling session')
      this.#current.cancel('timeout')
    }, TIMING.ABSOLUTE_MAX_WAIT)
    return {}
  }

  #needsSelection({ actionId }: SessionRun): boolean {
    const { language } = this.#ports
    const route = language.resolveRoute(actionId, null)
    return actionId === 'command' || (routeUsesLlm(route) && isInformed(route) && !language.isPolishing(route))
  }

  /** The command key works on what is selected, and would else replace it by the command's own words. */
  #captureSelection(run: SessionRun): Promise<string | null> | null {
    const mustKnow = run.actionId === 'command'
    if (!mustKnow && !run.windowContext) return null
    run.selectionCapture ??= this.#ports.screen.selectedText({ mustKnow }).catch((thrown) => {
      log.warn(`Selected text capture failed: ${causeOf(thrown)}`)
      if (mustKnow) throw thrown
      return null
    })
    // Whoever waits for it hears of the failure, maybe only once the words are there.
    run.selectionCapture.catch(() => undefined)
    return run.selectionCapture
  }

  // From the recording to the text

  /** The later of the engine's readiness and the released recording starts the transcription. */
  #processWhenComplete(run: SessionRun): void {
    if (run.stopRequested && !this.#current.parts?.capture.isStreaming && run.audio.bytes > 0) void this.#process(run)
  }

  async #process(run: SessionRun): Promise<void> {
    const session = this.#current.session
    if (run.transcribing || !this.#current.is(run) || !session) return
    run.transcribing = true
    this.#current.setRecognitionState(RecognitionState.RECOGNIZING)
    const task: ProcessingTask = {
      run,
      session,
      isCurrent: () => this.#current.is(run),
      drainPreviews: async () => this.#current.parts?.previews.drain(),
      onTranscript: (text) => this.emit('transcription-update', { text, isFinal: true }),
      onModelUnavailable: (error) => this.emit('error', { error, session: { ...session }, severity: 'warning' }),
      captureSelection: () => this.#captureSelection(run),
    }
    try {
      const audio = run.audio.merge()
      run.savedRecording = this.#current.save(run, audio)
      const finalText = await processRecording(audio, task, this.#ports)
      const willInsert = await this.#current.completeSession(run, session, finalText)
      if (willInsert) void this.#insertCompletedText(run, finalText)
    } catch (thrown) {
      if (thrown instanceof RunEnded) return
      const error = wrapError(thrown, ErrorCode.STTTranscriptionFailed, 'Transcription failed')
      this.#current.fail(run, error, { keepsSpeech: !hasNoWords(error) || hasSound(run.audio.merged) })
    }
  }

  async #insertCompletedText({ id: sessionId, actionId, selectionCapture }: SessionRun, text: string): Promise<void> {
    const { output } = this.#ports
    if (output.isClaimed(sessionId)) return
    // Its copy keys and its clipboard must not meet the paste.
    const selection = await selectionCapture
    try {
      await output.insert(text, { isAnswer: actionId === 'command' && Boolean(selection) })
      this.emit('text-inserted', { sessionId })
    } catch (thrown) {
      log.warn(`Text insert failed: ${causeOf(thrown)}`)
      this.emit('insert-failed', { text, sessionId })
    }
  }
}

/** For a recording in which the microphone said nothing at all. */
function soundless(code: number, message: string): VyraError {
  const error = new VyraError(code, message)
  return isMicrophoneOffInWindows() ? error.because('error.micAccessWindows') : error
}
