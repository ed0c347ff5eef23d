import type { IPCResult } from '../../shared/errors.ts'
import type { HistoryAudioSource } from '../../shared/records/types.ts'
import { desktopApi } from '../desktop-api.ts'

export type HistoryAudioPlayerState = 'idle' | 'loading' | 'playing' | 'unavailable'

interface Playable {
  play(): Promise<void>
  pause(): void
}

interface HistoryAudioPort {
  fetchAudio(historyId: string): Promise<IPCResult<HistoryAudioSource | undefined>>
  createObjectUrl(bytes: Uint8Array, mimeType: string): string
  revokeObjectUrl(url: string): void
  createAudio(src: string, events: { onEnded: () => void; onError: () => void }): Playable
}

export const browserHistoryAudioPort: HistoryAudioPort = {
  fetchAudio: (id) => desktopApi.history.getAudio({ id }),
  createObjectUrl: (bytes, type) => URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type })),
  revokeObjectUrl: (url) => URL.revokeObjectURL(url),
  createAudio(src, { onEnded, onError }) {
    const audio = new Audio(src)
    audio.onended = onEnded
    audio.onerror = onError
    return audio
  },
}

/** Plays one recording at a time; what a later press has overtaken is released and never heard. */
export class HistoryAudioPlayer {
  readonly #port: HistoryAudioPort
  readonly #onState: (state: HistoryAudioPlayerState) => void
  #generation = 0
  #current: Playable | null = null
  #objectUrl: string | null = null
  #isDisposed = false

  constructor(port: HistoryAudioPort, onState: (state: HistoryAudioPlayerState) => void) {
    this.#onState = onState
    this.#port = port
  }

  async play(historyId: string): Promise<void> {
    if (this.#isDisposed) return
    const generation = this.#release()
    const isCurrent = () => generation === this.#generation
    this.#report('loading')
    try {
      const answer = await this.#port.fetchAudio(historyId)
      if (!isCurrent()) return
      if (!answer.success || !answer.data) {
        this.stop('unavailable')
        return
      }
      this.#current = this.#port.createAudio(this.#addressOf(answer.data), {
        onEnded: () => isCurrent() && this.stop(),
        onError: () => isCurrent() && this.stop('unavailable'),
      })
      await this.#current.play()
      if (isCurrent()) this.#report('playing')
    } catch {
      if (isCurrent()) this.stop('unavailable')
    }
  }

  stop(next: HistoryAudioPlayerState = 'idle'): void {
    this.#release()
    this.#report(next)
  }

  dispose(): void {
    this.#isDisposed = true
    this.#release()
  }

  #addressOf(source: HistoryAudioSource): string {
    if (source.kind === 'remote') return source.url
    this.#objectUrl = this.#port.createObjectUrl(source.bytes, source.mimeType)
    return this.#objectUrl
  }

  #release(): number {
    this.#generation += 1
    this.#current?.pause()
    this.#current = null
    if (this.#objectUrl) this.#port.revokeObjectUrl(this.#objectUrl)
    this.#objectUrl = null
    return this.#generation
  }

  #report(state: HistoryAudioPlayerState): void {
    if (!this.#isDisposed) this.#onState(state)
  }
}
