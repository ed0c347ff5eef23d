import { setTimeout as pause } from 'node:timers/promises'

/** Someone who types or talks asks again at once. */
const LEAVES_ROOM_MS = 1000
/** Work that nobody waits for has to end some day, too. */
const LONGEST_WAIT_MS = 20_000
const LOOKS_AGAIN_MS = 100

/** Many a server answers one request after another: work in the background begins its next piece when nobody waits. */
export class WaitingLine {
  #waiting = 0
  #leftAt = Number.NEGATIVE_INFINITY

  /** Answers what to call when the answer is there. */
  enter(): () => void {
    this.#waiting += 1
    return () => {
      this.#waiting -= 1
      this.#leftAt = performance.now()
    }
  }

  /** Never fails; whoever aborts looks at the signal. */
  async letOthersFirst(signal?: AbortSignal): Promise<void> {
    const since = performance.now()
    const isTaken = () => this.#waiting > 0 || performance.now() - this.#leftAt < LEAVES_ROOM_MS
    while (isTaken() && performance.now() - since < LONGEST_WAIT_MS && !signal?.aborted) {
      await pause(LOOKS_AGAIN_MS, undefined, { signal }).catch(() => undefined)
    }
  }
}
