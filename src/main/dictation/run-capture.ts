import { causeOf } from '../../shared/errors.ts'
import type { AudioCaptureService, CaptureStopReason } from '../audio/audio-capture-service.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('ZaredModeService')

interface RunCaptureListener {
  onData(audio: Uint8Array): void
  onLevel(level: number): void
  /** The microphone went away by itself. */
  onLost(reason: CaptureStopReason): void
}

/**
 * One dictation's hold on the microphone, which captions, meetings and tests share. However the
 * dictation ends, it gives back exactly the one reference that it took.
 */
export class RunCapture {
  readonly #service: Pick<AudioCaptureService, 'start' | 'stop' | 'on' | 'off'>
  readonly #listener: RunCaptureListener
  #holdsMicrophone = false
  #releaseRequested = false
  #streaming = false

  constructor(service: Pick<AudioCaptureService, 'start' | 'stop' | 'on' | 'off'>, listener: RunCaptureListener) {
    this.#service = service
    this.#listener = listener
  }

  get isStreaming(): boolean {
    return this.#streaming
  }

  /** Answers whether audio now flows; false when a release was asked for meanwhile. */
  async start(): Promise<boolean> {
    this.#service.on('audio-data', this.#onData)
    this.#service.on('audio-level', this.#onLevel)
    this.#service.on('stopped', this.#onStopped)
    try {
      await this.#service.start()
    } catch (thrown) {
      this.#unsubscribe()
      throw thrown
    }
    this.#holdsMicrophone = true
    if (this.#releaseRequested) {
      await this.release()
      return false
    }
    this.#streaming = true
    return true
  }

  /** Resolves when the recorder's last audio has been delivered. May be called any number of times. */
  async release(): Promise<void> {
    this.#releaseRequested = true
    if (this.#holdsMicrophone) {
      this.#holdsMicrophone = false
      try {
        await this.#service.stop()
      } catch (thrown) {
        log.warn(`Audio stop error: ${causeOf(thrown)}`)
      }
    }
    this.#unsubscribe()
  }

  readonly #onData = ({ buffer }: { buffer: Uint8Array }) => this.#listener.onData(buffer)
  readonly #onLevel = ({ level }: { level: number }) => this.#listener.onLevel(level)
  readonly #onStopped = ({ reason }: { reason: CaptureStopReason }) => {
    if (reason === 'manual') return
    this.#holdsMicrophone = false
    this.#listener.onLost(reason)
  }

  #unsubscribe(): void {
    this.#streaming = false
    this.#service.off('audio-data', this.#onData)
    this.#service.off('audio-level', this.#onLevel)
    this.#service.off('stopped', this.#onStopped)
  }
}
