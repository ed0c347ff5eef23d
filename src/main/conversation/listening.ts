import { causeOf } from '../../shared/errors.ts'
import type { AudioCaptureService, AudioDataEvent, CaptureStopReason } from '../audio/audio-capture-service.ts'
import { getLogger } from '../system/logger.ts'

/** Five minutes. A session that was left open would otherwise fill the memory. */
const MAX_LISTEN_AUDIO_BYTES = 9_600_000

const log = getLogger('ZaredConversationService')

interface ListeningEvents {
  onLevel(level: number): void
  /** There is no microphone, or it went away. */
  onLost(): void
}

type Microphone = Pick<AudioCaptureService, 'acquire' | 'on' | 'off'>

/**
 * The conversation's hold on the microphone, which dictation and captions share. However quickly it
 * starts and stops, each start gives back its own reference and no other.
 */
export class Listening {
  readonly #microphone: Microphone
  readonly #events: ListeningEvents
  #frames: Buffer[] = []
  #bytes = 0
  #letGo: (() => void) | undefined

  constructor(microphone: Microphone, events: ListeningEvents) {
    this.#microphone = microphone
    this.#events = events
  }

  start(): void {
    this.#forget()
    if (this.#letGo) return
    this.#microphone.on('audio-data', this.#onData)
    this.#microphone.on('audio-level', this.#onLevel)
    this.#microphone.on('stopped', this.#onStopped)
    const lease = this.#microphone.acquire()
    const letGo = () => {
      lease.then((held) => held.release()).catch(() => {})
    }
    this.#letGo = letGo
    lease.catch((thrown: unknown) => {
      if (this.#letGo !== letGo) return
      log.error('Failed to start audio capture for conversation:', causeOf(thrown))
      this.#lose()
    })
  }

  /** Answers what was heard. */
  stop(): Buffer {
    const heard = Buffer.concat(this.#frames)
    this.#unsubscribe()
    this.#letGo?.()
    this.#letGo = undefined
    this.#forget()
    return heard
  }

  get hasHeard(): boolean {
    return this.#frames.length > 0
  }

  get hasMicrophone(): boolean {
    return this.#letGo !== undefined
  }

  readonly #onData = ({ buffer }: AudioDataEvent) => {
    this.#frames.push(buffer)
    this.#bytes += buffer.length
    while (this.#bytes > MAX_LISTEN_AUDIO_BYTES && this.#frames.length > 1) {
      this.#bytes -= this.#frames.shift()?.length ?? 0
    }
  }
  readonly #onLevel = ({ level }: { level: number }) => this.#events.onLevel(level)
  readonly #onStopped = ({ reason }: { reason: CaptureStopReason }) => {
    if (reason !== 'manual') this.#lose()
  }

  #lose(): void {
    this.#letGo = undefined
    this.#unsubscribe()
    this.#events.onLost()
  }

  #unsubscribe(): void {
    this.#microphone.off('audio-data', this.#onData)
    this.#microphone.off('audio-level', this.#onLevel)
    this.#microphone.off('stopped', this.#onStopped)
  }

  #forget(): void {
    this.#frames = []
    this.#bytes = 0
  }
}
