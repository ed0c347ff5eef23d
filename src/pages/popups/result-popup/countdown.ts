/**
 * Counts a duration down by the clock and calls back when it is used up.
 */
const TICK_MS = 100
const SHORTEST_AFTER_PAUSE_MS = 2000

/** Runs out once; a pause keeps what remains. */
export class Countdown {
  #remainingMs = 0
  #timer: ReturnType<typeof setInterval> | undefined
  readonly #onEnd: () => void

  constructor(onEnd: () => void) {
    this.#onEnd = onEnd
  }

  start(durationMs: number): void {
    this.pause()
    this.#remainingMs = durationMs
    // A start with 0 only stops what was running, without calling `onEnd`.
    if (durationMs <= 0) return
    let last = Date.now()
    this.#timer = setInterval(() => {
      const now = Date.now()
      // Subtracts the time that really passed, since ticks may come late.
      this.#remainingMs -= now - last
      last = now
      if (this.#remainingMs > 0) return
      this.pause()
      this.#onEnd()
    }, TICK_MS)
  }

  pause(): void {
    clearInterval(this.#timer)
  }

  resume(): void {
    // With nothing left, resuming still counts 2000 ms.
    this.start(this.#remainingMs > 0 ? this.#remainingMs : SHORTEST_AFTER_PAUSE_MS)
  }
}
