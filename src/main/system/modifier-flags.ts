/** What an event of the hook says of the modifiers that are held. */
export interface ModifierFlags {
  ctrlKey: boolean
  altKey: boolean
  shiftKey: boolean
  metaKey: boolean
}

/** The hook's codes of the left and right modifier keys, each with the flag that it turns on. */
export const MODIFIER_KEYCODES: ReadonlyMap<unknown, keyof ModifierFlags> = new Map([
  [0x1d, 'ctrlKey'],
  [0xe1d, 'ctrlKey'],
  [0x38, 'altKey'],
  [0xe38, 'altKey'],
  [0x2a, 'shiftKey'],
  [0x36, 'shiftKey'],
  [0xe5b, 'metaKey'],
  [0xe5c, 'metaKey'],
])

/**
 * On Windows the hook counts the modifiers itself, and a locked screen swallows their releases: after
 * Win+L it reports the Win key as held until that is pressed again, and no shortcut would match.
 * So after such a moment a modifier counts only once its press has been seen.
 */
export class ModifierDoubt {
  readonly #doubted = new Set<keyof ModifierFlags>()

  doubtAll(): void {
    for (const flag of MODIFIER_KEYCODES.values()) this.#doubted.add(flag)
  }

  /** Its release has been lost. */
  doubt(keycode: number): void {
    const flag = MODIFIER_KEYCODES.get(keycode)
    if (flag) this.#doubted.add(flag)
  }

  /** The event itself while there is no doubt. */
  correct<Event extends ModifierFlags>(event: Event, pressedKeycode?: number): Event {
    if (this.#doubted.size === 0) return event
    const pressed = MODIFIER_KEYCODES.get(pressedKeycode)
    if (pressed) this.#doubted.delete(pressed)
    return { ...event, ...Object.fromEntries([...this.#doubted].map((flag) => [flag, false])) }
  }
}
