import { causeOf } from '../../shared/errors.ts'
import { BYTES_PER_MS } from '../audio/wav.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import type { DictationSpeech } from './dictation-ports.ts'
import type { RecordedAudio } from './session-run.ts'

const PARTIAL_INTERVAL_MS = 1500
const PARTIAL_MIN_AUDIO_MS = 1200
const PARTIAL_MAX_WINDOW_MS = 7500
const PARTIAL_DRAIN_TIMEOUT_MS = 2500

const log = getLogger('ZaredModeService')

interface PreviewSource {
  audio: RecordedAudio
  language: string | undefined
  /** Whether the engine is ready and audio flows. */
  isReady(): boolean
  onText(text: string): void
}

/** Shows while the user speaks what has been understood so far. One preview runs at a time. */
export class PartialPreviews {
  readonly #speech: DictationSpeech
  readonly #source: PreviewSource
  #timer: ReturnType<typeof setInterval> | undefined
  #running: Promise<void> | null = null
  readonly #end = new AbortController()

  constructor(speech: DictationSpeech, source: PreviewSource) {
    this.#speech = speech
    this.#source = source
  }

  start(): void {
    if (this.#speech.supportsPartial()) this.#timer = setInterval(() => this.#tick(), PARTIAL_INTERVAL_MS)
  }

  stop(): void {
    clearInterval(this.#timer)
    // The words themselves need the processor now.
    this.#end.abort()
  }

  /** Lets a running preview end before the engine gets the whole recording, but not for long. */
  async drain(): Promise<void> {
    if (this.#running) await withTimeLimit(this.#running, PARTIAL_DRAIN_TIMEOUT_MS, () => undefined)
  }

  #tick(): void {
    const { audio } = this.#source
    if (this.#running || !this.#source.isReady() || audio.bytes < PARTIAL_MIN_AUDIO_MS * BYTES_PER_MS) return
    this.#running = this.#preview(audio.tail(PARTIAL_MAX_WINDOW_MS * BYTES_PER_MS)).finally(() => {
      this.#running = null
    })
  }

  async #preview(audio: Uint8Array): Promise<void> {
    try {
      const text = await this.#speech.transcribePartial(audio, {
        language: this.#source.language,
        vadFilter: false,
        signal: this.#end.signal,
      })
      if (text.trim() && this.#source.isReady()) this.#source.onText(text)
    } catch (thrown) {
      log.debug(`Partial transcription skipped: ${causeOf(thrown)}`)
    } finally {
      audio.fill(0)
    }
  }
}
