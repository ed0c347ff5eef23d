import type { CaptionAudioSource } from '../../shared/captions/captions.ts'
import type { SharedMicrophone } from '../audio/shared-microphone.ts'

interface CaptionAudioSourcesDeps {
  mic(): SharedMicrophone
  /** The desktop's sound is captured by somebody else, who is asked to begin and to end. */
  system: { requestStart(): void; requestStop(): void }
  onReleaseError?(stage: 'mic' | 'system', error: unknown): void
}

/** The sound that one caption session listens to. */
export class CaptionAudioSources {
  readonly #deps: CaptionAudioSourcesDeps
  #microphone: SharedMicrophone | null = null
  #stopListening: (() => void) | null = null
  #systemRequested = false

  constructor(deps: CaptionAudioSourcesDeps) {
    this.#deps = deps
  }

  get holdsMic(): boolean {
    return this.#microphone !== null
  }

  get systemRequested(): boolean {
    return this.#systemRequested
  }

  async acquire(source: CaptionAudioSource, handlers: { onMicChunk(chunk: Uint8Array): void }): Promise<void> {
    if (source !== 'system') {
      const microphone = this.#deps.mic()
      this.#stopListening = microphone.onChunk(handlers.onMicChunk)
      // Noted before it has started: a release that comes meanwhile must stop it.
      this.#microphone = microphone
      await microphone.start()
      if (this.#microphone !== microphone) return
    }
    if (source !== 'mic') {
      this.#systemRequested = true
      this.#deps.system.requestStart()
    }
  }

  /** May be called any number of times. */
  async release(): Promise<void> {
    this.#stopListening?.()
    this.#stopListening = null
    const microphone = this.#microphone
    this.#microphone = null
    try {
      await microphone?.stop()
    } catch (thrown) {
      this.#deps.onReleaseError?.('mic', thrown)
    }
    this.#systemRequested = false
    try {
      this.#deps.system.requestStop()
    } catch (thrown) {
      this.#deps.onReleaseError?.('system', thrown)
    }
  }
}
