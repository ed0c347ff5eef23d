import { createQueue } from '../../shared/in-turn.ts'
import { NO_AUDIO_TRACK, type PcmPipeline } from './pcm-pipeline.ts'

export interface CapturedStream {
  dropVideoTracks(): void
  hasAudioTrack(): boolean
  stop(): void
}

/** What the capture needs of the shell and the browser. */
export interface SystemAudioPort<Stream extends CapturedStream = CapturedStream> {
  /** From then on a capture of the display is granted without asking the user, with the computer's sound. */
  enableLoopback(): Promise<unknown>
  disableLoopback(): Promise<unknown>
  getDisplayMedia(): Promise<Stream>
  createPcmPipeline(stream: Stream, onPcm: (pcm: Uint8Array) => void): PcmPipeline
}

export interface SystemAudioCaptureOptions {
  onPcm(pcm: Uint8Array): void
  onCleanupError?(error: unknown): void
}

type State = 'idle' | 'starting' | 'active'

/** Captures what the computer plays, from one command to the next. A stop may come at any moment of a start. */
export class SystemAudioCaptureController<Stream extends CapturedStream = CapturedStream> {
  readonly #port: SystemAudioPort<Stream>
  readonly #options: SystemAudioCaptureOptions
  #state: State = 'idle'
  /** Raised by every start and stop: a start that finds another number gives back what it got. */
  #generation = 0
  #pending: Promise<void> | null = null
  /** A start waits until the one before it has let go. */
  readonly #inTurn = createQueue()
  #session: { stream: Stream; pipeline: PcmPipeline } | null = null

  constructor(port: SystemAudioPort<Stream>, options: SystemAudioCaptureOptions) {
    this.#port = port
    this.#options = options
  }

  getState(): State {
    return this.#state
  }

  isActive(): boolean {
    return this.#state === 'active'
  }

  /** Also resolves when a stop came first. */
  start(): Promise<void> {
    if (this.#state === 'active') return Promise.resolve()
    if (this.#pending) return this.#pending
    const generation = ++this.#generation
    this.#state = 'starting'
    const pending = this.#inTurn(() => this.#run(generation))
    this.#pending = pending
    return pending
  }

  stop(): void {
    this.#generation++
    this.#state = 'idle'
    this.#pending = null
    const session = this.#session
    this.#session = null
    if (!session) return
    this.#cleanUp(() => session.pipeline.close())
    this.#cleanUp(() => session.stream.stop())
  }

  async #run(generation: number): Promise<void> {
    const isCurrent = () => generation === this.#generation
    if (!isCurrent()) return
    try {
      const session = await this.#open(isCurrent)
      if (!session) return
      this.#session = session
      this.#state = 'active'
      this.#pending = null
    } catch (thrown) {
      if (!isCurrent()) return
      this.#state = 'idle'
      this.#pending = null
      throw thrown
    }
  }

  async #open(isCurrent: () => boolean) {
    const stream = await this.#capture(isCurrent)
    if (!stream) return null
    try {
      if (isCurrent()) {
        stream.dropVideoTracks()
        if (!stream.hasAudioTrack()) throw new Error(NO_AUDIO_TRACK)
        return { stream, pipeline: this.#port.createPcmPipeline(stream, this.#options.onPcm) }
      }
    } catch (thrown) {
      this.#cleanUp(() => stream.stop())
      throw thrown
    }
    this.#cleanUp(() => stream.stop())
    return null
  }

  /** The grant holds for this one capture only. */
  async #capture(isCurrent: () => boolean): Promise<Stream | null> {
    await this.#port.enableLoopback()
    try {
      return isCurrent() ? await this.#port.getDisplayMedia() : null
    } finally {
      await this.#port.disableLoopback().catch((thrown) => this.#options.onCleanupError?.(thrown))
    }
  }

  #cleanUp(step: () => void): void {
    try {
      step()
    } catch (thrown) {
      this.#options.onCleanupError?.(thrown)
    }
  }
}
