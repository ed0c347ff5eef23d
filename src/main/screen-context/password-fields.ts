import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'

const MOST_KEPT = 50

/**
 * Many password fields have a button that shows the password, and become ordinary text fields by it.
 * Whoever presses it wants to read the password, not to have it read.
 */
export class PasswordFields {
  readonly #places = new Set<string>()

  /** A field that was a password's before stays one. */
  hide(snapshot: FocusSnapshot): FocusSnapshot {
    const { processId, windowTitle, controlName, elementRect, isPassword } = snapshot
    if (!elementRect) return snapshot
    const { x, y, width, height } = elementRect
    const place = JSON.stringify([processId, windowTitle, controlName, x, y, width, height])
    if (!isPassword) {
      if (!this.#places.has(place)) return snapshot
      return { ...snapshot, isPassword: true, textSource: 'none', text: '', caretOffset: null }
    }
    const [oldest] = this.#places
    if (this.#places.size >= MOST_KEPT && oldest !== undefined) this.#places.delete(oldest)
    this.#places.add(place)
    return snapshot
  }
}
