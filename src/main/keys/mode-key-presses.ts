import { TIMING } from '../../shared/constants.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { TYPING_KEY_GRACE_MS } from './chord-machine.ts'

/** Who holds it for so long means no typing: anything shorter is no dictation either. */
export const MODE_KEY_HOLD_MS = TYPING_KEY_GRACE_MS + TIMING.MIN_AUDIO_DURATION

/** Counts the presses of the key that changes the typing mode. Input methods hear each, and the repeats of a held one. */
export class ModeKeyPresses {
  #isDown = false
  #struckAt = 0
  #last = 0
  #before = 0

  keyDown(now: number): void {
    if (!this.#isDown) {
      this.#before = this.#last
      this.#last = 0
      this.#struckAt = now
      this.#isDown = true
    }
    this.#last += 1
  }

  keyUp(): void {
    this.#isDown = false
  }

  /** Whether this gesture was meant for a dictation alone. */
  isForDictation({ isDoublePress, timestamp, durationMs }: KeyBindingTriggerEvent): boolean {
    if (!isDoublePress && durationMs < MODE_KEY_HOLD_MS) return false
    // Another press came before the end of a tap was sure, and changed it back or has an end of its own.
    return this.#struckAt <= timestamp
  }

  /** Whether the typing mode is another one after this gesture. `changeBack` answers whether it could do so. */
  giveBack({ isDoublePress }: KeyBindingTriggerEvent, changeBack: () => boolean): void {
    const isChanged = (this.#last + (isDoublePress ? this.#before : 0)) % 2 === 1
    if (isChanged && changeBack()) this.#last += 1
  }
}
