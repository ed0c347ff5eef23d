import { VK } from '../../shared/keys/binding.ts'

/**
 * Windows sends a made-up Left Ctrl press right before the Right Alt press of an AltGr key. The hook
 * reports both as real, so only their order and equal timestamps tell them from Ctrl and Right Alt.
 */
export class AltGrPressDetector {
  #ctrlLeftDown = false
  #altGrHeld = false
  #last: { vk: number | null; time: number; ctrlLeftWasDown: boolean } | null = null

  get isHeld(): boolean {
    return this.#altGrHeld
  }

  /** Whether this press is an AltGr press; must see every keyboard press. */
  keyDown(vk: number | null, time: number): boolean {
    const previous = this.#last
    this.#last = { vk, time, ctrlLeftWasDown: this.#ctrlLeftDown }
    if (vk === VK.CtrlLeft) this.#ctrlLeftDown = true
    if (vk !== VK.AltRight) return false
    this.#altGrHeld ||= previous?.vk === VK.CtrlLeft && previous.time === time && !previous.ctrlLeftWasDown
    return this.#altGrHeld
  }

  keyUp(vk: number | null): void {
    if (vk === VK.CtrlLeft) this.#ctrlLeftDown = false
    if (vk === VK.AltRight) this.#altGrHeld = false
  }

  reset(): void {
    this.#ctrlLeftDown = false
    this.#altGrHeld = false
    this.#last = null
  }
}
