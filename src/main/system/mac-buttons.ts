import { MODIFIER_KEYCODES, type ModifierFlags } from './modifier-flags.ts'

interface HookEvent extends ModifierFlags {
  button?: unknown
  keycode?: number
}

const MIDDLE = 3
const RIGHT_CMD = 0xe5c
const FLAGS = ['ctrlKey', 'altKey', 'shiftKey', 'metaKey'] as const

/**
 * On a Mac the hook reports the release of the middle and the side buttons as another press, and a held side button as
 * Cmd.
 */
export class MacButtons {
  readonly #modifiers = new Set<number>()
  readonly #buttons = new Set<number>()

  correct<Name extends string, Event extends HookEvent>(
    name: Name,
    event: Event,
  ): { name: Name | 'mouseup'; event: Event } {
    const { button, keycode = 0 } = event
    if (name === 'keydown' && MODIFIER_KEYCODES.has(keycode)) this.#modifiers.add(keycode)
    if (name === 'keyup') this.#modifiers.delete(keycode)
    const isRelease = name === 'mousedown' && typeof button === 'number' && this.#isRelease(button, event.metaKey)
    const held = [...this.#modifiers].map((code) => MODIFIER_KEYCODES.get(code))
    const [ctrlKey, altKey, shiftKey, metaKey] = FLAGS.map((flag) => held.includes(flag))
    return { name: isRelease ? 'mouseup' : name, event: { ...event, ctrlKey, altKey, shiftKey, metaKey } }
  }

  #isRelease(button: number, saysCmd: boolean): boolean {
    if (button < MIDDLE) return false
    const wasHeld = this.#buttons.delete(button)
    // Of a side button that says it for sure, also when a locked screen has swallowed something.
    const isRelease = button === MIDDLE || this.#modifiers.has(RIGHT_CMD) ? wasHeld : !saysCmd
    if (!isRelease) this.#buttons.add(button)
    return isRelease
  }
}
