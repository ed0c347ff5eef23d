import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'

const MOST_KEPT = 50
/** In the languages of the interface. */
const PASSWORD_LABEL =
  /passw(?:or[dt]|d)|passphrase|passcode|비밀\s?번호|암호|パスワード|密[码碼]|contraseña|mot de passe|senha|пароль|รหัสผ่าน|mật khẩu/i

/**
 * Many password fields have a button that shows the password, and become ordinary text fields by it.
 * Whoever presses it wants to read the password, not to have it read.
 */
export class PasswordFields {
  readonly #places = new Set<string>()

  /** A field that was a password's before stays one, and so does one whose label says so. */
  hide(snapshot: FocusSnapshot): FocusSnapshot {
    const place = placeOf(snapshot)
    if (snapshot.isPassword) {
      if (place) this.#remember(place)
      return snapshot
    }
    if (!isLabelledAsPassword(snapshot) && !(place && this.#places.has(place))) return snapshot
    return { ...snapshot, isPassword: true, textSource: 'none', text: '', caretOffset: null }
  }

  #remember(place: string): void {
    const [oldest] = this.#places
    if (this.#places.size >= MOST_KEPT && oldest !== undefined) this.#places.delete(oldest)
    this.#places.add(place)
  }
}

function placeOf({ processId, windowTitle, controlName, elementRect }: FocusSnapshot): string | null {
  if (!elementRect) return null
  const { x, y, width, height } = elementRect
  return JSON.stringify([processId, windowTitle, controlName, x, y, width, height])
}

/** Editors are named after their documents, which may well be about passwords. */
function isLabelledAsPassword({ controlName = '', textSource, text }: FocusSnapshot): boolean {
  return textSource === 'value' && !text.includes('\n') && PASSWORD_LABEL.test(controlName)
}
