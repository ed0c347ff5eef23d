import type { DictationAction, ScreenContext } from '../../shared/dictation/session.ts'
import { secureWipeAudioChunks, secureZeroBuffer } from '../audio/secure-memory.ts'

/**
 * The private side of one session. A new session always gets a new run, so that whatever arrives
 * late for an old one is recognised and dropped.
 */
export interface SessionRun {
  readonly id: string
  readonly actionId: DictationAction
  /** By the clock that nobody sets: a corrected system time must not turn speech into a slip of the finger. */
  readonly startedAt: number
  readonly controller: AbortController
  readonly audio: RecordedAudio
  stopRequested: boolean
  sttReady: boolean
  transcribing: boolean
  /** Its file, written while the recogniser works; whoever keeps it takes it away from here. */
  savedRecording: Promise<string | null> | null
  /** Screen context was on at the start, so the selected text may be read at the stop. */
  readonly windowContext: Promise<ScreenContext | null> | null
  selectionCapture: Promise<string | null> | null
  sttWaitTimer: ReturnType<typeof setTimeout> | undefined
}

export function createSessionRun(
  id: string,
  actionId: DictationAction,
  windowContext: Promise<ScreenContext | null> | null,
): SessionRun {
  return {
    id,
    actionId,
    startedAt: performance.now(),
    controller: new AbortController(),
    audio: new RecordedAudio(),
    stopRequested: false,
    sttReady: false,
    transcribing: false,
    savedRecording: null,
    windowContext,
    selectionCapture: null,
    sttWaitTimer: undefined,
  }
}

/** The speech of one session: separate chunks while recording, merged once, overwritten in the end. */
export class RecordedAudio {
  #chunks: Uint8Array[] = []
  #merged: Uint8Array | null = null
  #bytes = 0

  get bytes(): number {
    return this.#bytes
  }

  get merged(): Uint8Array | null {
    return this.#merged
  }

  append(chunk: Uint8Array): void {
    this.#chunks.push(chunk)
    this.#bytes += chunk.length
  }

  /** A copy of the newest `limit` bytes, whose cost does not grow with the recording. */
  tail(limit: number): Uint8Array {
    return tailAudio(this.#chunks, limit)
  }

  merge(): Uint8Array {
    const merged = new Uint8Array(this.#bytes)
    let offset = 0
    for (const chunk of this.#chunks) {
      merged.set(chunk, offset)
      offset += chunk.length
    }
    secureWipeAudioChunks(this.#chunks)
    this.#bytes = 0
    this.#merged = merged
    return merged
  }

  /** Everything that was recorded, handed over: the run forgets it without overwriting it. */
  release(): Uint8Array | null {
    const audio = this.#merged ?? (this.#bytes > 0 ? this.merge() : null)
    this.#merged = null
    return audio
  }

  wipe(): void {
    secureWipeAudioChunks(this.#chunks)
    secureZeroBuffer(this.#merged)
    this.#merged = null
    this.#bytes = 0
  }
}

function tailAudio(chunks: readonly Uint8Array[], limit: number): Uint8Array {
  let first = chunks.length
  let total = 0
  while (first > 0 && total < limit) {
    first -= 1
    total += chunks[first]?.length ?? 0
  }
  const tail = new Uint8Array(Math.min(total, limit))
  let offset = tail.length - total
  for (const chunk of chunks.slice(first)) {
    tail.set(offset < 0 ? chunk.subarray(-offset) : chunk, Math.max(0, offset))
    offset += chunk.length
  }
  return tail
}
