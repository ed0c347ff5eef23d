import { hangulToLatin } from '../../shared/hangul/two-set-keyboard.ts'
import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import { commonPrefixLength } from '../../shared/typing/text/typed-delta.ts'
import type { HandState } from './hand-state.ts'

const LEAST_COMPARED = 40
/** As 뷁 has them. */
const MOST_KEYS_OF_SYLLABLE = 5

/**
 * A busy program answers what its field holds before it has got to the last keys. Whoever then deletes and
 * types by that answer destroys what those keys are about to write.
 */
export class LaggingField {
  #known: { field: string; before: string; replacement?: string } | null = null

  /** Whether what the program replaced is still being written, or characters are missing that were typed since then. */
  isBehind(snapshot: FocusSnapshot, typedKeys: number): boolean {
    const before = beforeCaret(snapshot)
    if (before === null || this.#known?.field !== fieldOf(snapshot)) return false
    const { before: known, replacement } = this.#known
    if (replacement && !before.includes(replacement)) return true
    if (typedKeys === 0) return false
    const same = commonPrefixLength(known, before)
    const [knownKeys, keys] = [known, before].map((text) => hangulToLatin(text.slice(same))) as [string, string]
    const old = keys.length - typedKeys
    return old < 0 || (old < knownKeys.length && knownKeys.startsWith(keys.slice(0, old)))
  }

  /** GTK and Qt don't show an open syllable in the text, and a correction or suggestion would come before it. */
  keysOfOpenSyllable(snapshot: FocusSnapshot, { mayBeComposing, unreadKeys }: HandState): number {
    const before = beforeCaret(snapshot)
    if (!mayBeComposing || before === null || this.#known?.field !== fieldOf(snapshot)) return 0
    const shown = before.slice(commonPrefixLength(this.#known.before, before))
    const missing = unreadKeys - hangulToLatin(shown).length
    return missing > 0 && missing <= MOST_KEYS_OF_SYLLABLE && !/\p{Script=Latin}$/u.test(before) ? missing : 0
  }

  /** The program itself has just sent the keys for this. */
  replace(deleteCount: number, text: string): void {
    if (!this.#known || deleteCount === 0) return
    const before = this.#known.before.slice(0, -deleteCount) + text
    // Short words may stand elsewhere as well.
    this.#known = { ...this.#known, before, replacement: before.slice(-Math.max(LEAST_COMPARED, text.length)) }
  }

  note(snapshot: FocusSnapshot): void {
    const before = beforeCaret(snapshot)
    // What was selected is written over.
    this.#known = before === null || snapshot.hasSelection ? null : { field: fieldOf(snapshot), before }
  }
}

function beforeCaret({ isEditable, isPassword, caretOffset, text }: FocusSnapshot): string | null {
  return isEditable && !isPassword && caretOffset !== null ? text.slice(0, caretOffset) : null
}

function fieldOf({ processId, windowTitle, controlName, controlId }: FocusSnapshot): string {
  // Editors mark it with the first character that is typed: "*Letter".
  const title = windowTitle?.replace(/[^\p{L}\p{N}]+/gu, '')
  return JSON.stringify([processId, title, controlName, controlId])
}
