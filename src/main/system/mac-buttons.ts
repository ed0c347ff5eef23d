import type { ModifierFlags } from './modifier-flags.ts'

interface HookEvent extends ModifierFlags {
  button?: unknown
}

const FIRST_OTHER_BUTTON = 3

/**
 * On a Mac the hook reports the release of the middle and the side buttons as another press, and the side buttons
 * as Cmd and Shift.
 */
export class MacButtons {
  readonly #held = new Set<number>()
  #modifiers: ModifierFlags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }

  correct<Name extends string, Event extends HookEvent>(
    name: Name,
    event: Event,
  ): { name: Name | 'mouseup'; event: Event } {
    const { button, ctrlKey, altKey, shiftKey, metaKey } = event
    if (name === 'keydown' || name === 'keyup') this.#modifiers = { ctrlKey, altKey, shiftKey, metaKey }
    if (name !== 'mousedown' || typeof button !== 'number' || button < FIRST_OTHER_BUTTON) return { name, event }
    const corrected = { ...event, ...this.#modifiers }
    if (this.#held.delete(button)) return { name: 'mouseup', event: corrected }
    this.#held.add(button)
    return { name, event: corrected }
  }
}
