const LOOK_EVERY_MS = 100
/** A release that the system has already made may still be on its way here. */
const DENIALS = 2

interface Held {
  isDown: () => boolean | null
  release: () => void
  wasSeenDown: boolean
  denials: number
}

/**
 * A permission prompt, an elevated window or a locked screen takes the releases of keys that are held
 * when it comes, and nobody ever tells of them. So the system is asked about each key that is down.
 */
export class LostReleases {
  readonly #held = new Map<string, Held>()
  #timer: NodeJS.Timeout | undefined

  /** At its first press and each repeat. `release` is called once the system denies that the key is down. */
  press(key: string, isDown: Held['isDown'], release: Held['release']): void {
    const wasSeenDown = this.#held.get(key)?.wasSeenDown ?? false
    this.#held.set(key, { isDown, release, wasSeenDown, denials: 0 })
    this.#timer ??= setInterval(() => this.#look(), LOOK_EVERY_MS).unref()
  }

  release(key: string): void {
    this.#held.delete(key)
    if (this.#held.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  /** Nobody will tell of any. */
  releaseAll(): void {
    for (const [key, held] of this.#held) {
      this.release(key)
      held.release()
    }
  }

  #look(): void {
    for (const [key, held] of this.#held) {
      const isDown = held.isDown()
      if (isDown) Object.assign(held, { wasSeenDown: true, denials: 0 })
      // A program that remaps a key keeps its press from the system, but not from the hook.
      if (isDown !== false || !held.wasSeenDown) continue
      held.denials += 1
      if (held.denials < DENIALS) continue
      this.release(key)
      held.release()
    }
  }
}
