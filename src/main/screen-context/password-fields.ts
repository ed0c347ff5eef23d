import { SECRET_LABEL } from '../../shared/typing/field-kind.ts'
import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'

const MOST_KEPT = 50
/** "pwd2", "user pw confirm", "login_pass". */
const PASSWORD_ID = /passw|pwd|(?<![a-z])(?:pw(?![a-z])|pass\d*(?:\s|$))/

/**
 * Many password fields have a button that shows the password, and become ordinary text fields by it.
 * Whoever presses it wants to read the password, not to have it read.
 */
export class PasswordFields {
  readonly #places = new Set<string>()

  /** A field that was a password's before stays one, and so does one whose label or name says so. */
  hide(snapshot: FocusSnapshot): FocusSnapshot {
    const place = placeOf(snapshot)
    if (snapshot.isPassword) {
      if (place) this.#remember(place)
      return snapshot
    }
    if (!isLabelledAsPassword(snapshot) && !(place && this.#places.has(place))) return snapshot
    return { ...snapshot, isPassword: true, textSource: 'none', text: '', selectedText: '', caretOffset: null }
  }

  #remember(place: string): void {
    const [oldest] = this.#places
    if (this.#places.size >= MOST_KEPT && oldest !== undefined) this.#places.delete(oldest)
    this.#places.add(place)
  }
}

/** By its position only where it has no name: pages are scrolled. */
function placeOf({ processId, windowTitle, controlName, controlId, elementRect }: FocusSnapshot): string | null {
  const place = controlId || elementRect
  // "(2) Bank" is the same page as "Bank".
  const page = windowTitle?.replace(/\P{L}+/gu, '')
  return place && JSON.stringify([processId, page, controlName, place])
}

/** Editors are named after their documents, which may well be about passwords. */
function isLabelledAsPassword({ controlName = '', controlId = '', textSource, text }: FocusSnapshot): boolean {
  if (textSource !== 'value' || text.includes('\n')) return false
  const id = controlId.replace(/([a-z])(?=[A-Z])/g, '$1 ').toLowerCase()
  return SECRET_LABEL.test(controlName) || PASSWORD_ID.test(id)
}
