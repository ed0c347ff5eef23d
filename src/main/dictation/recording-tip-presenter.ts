import { ErrorCode, VyraError } from '../../shared/errors.ts'

export interface RecordingTipView {
  showPreparing(): void
  showRecording(): void
  hide(): void
  showThinking(): void
  showDone(): void
  showError(error: VyraError): void
  sendAudioLevel(level: number): void
  sendPartialTranscript(text: string): void
  /** Offers the text in the result popup. */
  showResult(text: string, durationMs: number): void
}

interface Timers {
  setTimeout(callback: () => void, ms: number): unknown
  clearTimeout(handle: unknown): void
}

interface PresenterOptions {
  errorHideMs?: number
  resultPopupMs?: number
  doneHideMs?: number
  insertResultTimeoutMs?: number
  timers?: Timers
}

const processTimers: Timers = {
  setTimeout: (callback, ms) => setTimeout(callback, ms),
  clearTimeout: (handle) => clearTimeout(handle as NodeJS.Timeout),
}

/** Decides what the recording tip shows and when it goes. At most one hide is pending. */
export class RecordingTipPresenter {
  readonly #view: RecordingTipView
  readonly #options: Required<PresenterOptions>
  #pendingHide: unknown
  /** While the text is on its way, the tip stays until the user can see whether it went in. */
  #awaitsInsertion = false

  constructor(view: RecordingTipView, options: PresenterOptions = {}) {
    this.#view = view
    this.#options = {
      errorHideMs: 3000,
      resultPopupMs: 10_000,
      doneHideMs: 700,
      insertResultTimeoutMs: 5000,
      timers: processTimers,
      ...options,
    }
  }

  onSessionStarted(): void {
    this.#cancelHide()
    this.#awaitsInsertion = false
  }

  onPhase(phase: string): void {
    if (phase !== 'recording') {
      this.#view.showThinking()
      return
    }
    this.#cancelHide()
    this.#view.showPreparing()
  }

  /** From the first sound on: what is said before it is lost. */
  onListening(): void {
    this.#view.showRecording()
  }

  onAudioLevel(level: number): void {
    this.#view.sendAudioLevel(level)
  }

  onPartialTranscript(text: string): void {
    this.#view.sendPartialTranscript(text)
  }

  onError(error: VyraError, severity: 'error' | 'warning' | undefined): void {
    if (severity === 'warning') return
    // An insertion that goes well would take it away unread.
    this.#stopWaiting()
    this.#view.showError(error)
    this.#hideAfter(this.#options.errorHideMs)
  }

  /** What is said now goes unheard, so it must show at once. */
  onPressedTooEarly(): void {
    this.#view.showError(new VyraError(ErrorCode.STTTranscriptionFailed, 'Busy').because('zared.error.stillWriting'))
    this.#cancelHide()
    this.#pendingHide = this.#options.timers.setTimeout(() => {
      this.#pendingHide = undefined
      this.#view.showThinking()
    }, this.#options.errorHideMs)
  }

  onSessionEnded(): void {
    this.#cancelHide()
    this.#view.hide()
  }

  onSessionCompleted(willInsert: boolean): void {
    this.#awaitsInsertion = willInsert
    if (willInsert) this.#hideAfter(this.#options.insertResultTimeoutMs, () => this.#stopWaiting())
    else this.onSessionEnded()
  }

  onTextInserted(): void {
    if (!this.#awaitsInsertion) return
    this.#stopWaiting()
    this.#view.showDone()
    this.#hideAfter(this.#options.doneHideMs)
  }

  onInsertFailed(text: string): void {
    if (this.#awaitsInsertion) {
      this.#stopWaiting()
      this.onSessionEnded()
    }
    this.#view.showResult(text, this.#options.resultPopupMs)
  }

  dispose(): void {
    this.#cancelHide()
  }

  #stopWaiting(): void {
    this.#awaitsInsertion = false
  }

  #hideAfter(ms: number, alsoDo?: () => void): void {
    this.#cancelHide()
    this.#pendingHide = this.#options.timers.setTimeout(() => {
      this.#pendingHide = undefined
      alsoDo?.()
      this.#view.hide()
    }, ms)
  }

  #cancelHide(): void {
    if (this.#pendingHide !== undefined) this.#options.timers.clearTimeout(this.#pendingHide)
    this.#pendingHide = undefined
  }
}
