import { VK } from '../../shared/keys/binding.ts'
import { steadyNow } from '../system/steady-clock.ts'

const CONTROL_KEYS: readonly (number | null)[] = [17, VK.CtrlLeft, VK.CtrlRight]

/** Key strokes that the program is about to send itself. */
export class AnnouncedKeys {
  #count = 0
  #until = 0

  announce(count: number, lifetimeMs: number): void {
    this.#count = Math.max(0, count)
    this.#until = steadyNow() + lifetimeMs
  }

  isWaiting(now: number): boolean {
    // A lapsed announcement must never swallow the user's own keys.
    if (now > this.#until) this.#count = 0
    return this.#count > 0
  }

  /** Whether the key is one of them. Other keys in between are the user's. */
  take(vk: number | null, hasControl: boolean, now: number): boolean {
    const isOwnKind = hasControl || vk === VK.Backspace || vk === VK.Space || CONTROL_KEYS.includes(vk)
    if (!isOwnKind || !this.isWaiting(now)) return false
    this.#count -= 1
    return true
  }
}
