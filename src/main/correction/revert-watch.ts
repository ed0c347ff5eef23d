import { mayBeIgnored } from '../../shared/correction/jamo-noise.ts'
import { detectTypoRevert } from '../../shared/correction/replacement-plan.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

export interface AppliedTypoReplacement {
  corrections: readonly TypoCorrection[]
  completedAt: number
  /** Lengths of the typed text and of the whole text before the caret. */
  tailLength: number
  prefixLength: number
  /** The text before what was replaced. */
  prefixBefore: string
  windowHandle: number | null
}

const TYPO_REVERT_WINDOW_MS = 30_000
/** A reading may still show the text in the middle of the change. */
const SETTLE_MS = 200
const REVERT_LENGTH_TOLERANCE = 12

/** Notices when the user puts the corrected word back. */
export class RevertWatch {
  #applied: AppliedTypoReplacement | null = null

  follow(applied: AppliedTypoReplacement): void {
    this.#applied = applied
  }

  forget(): void {
    this.#applied = null
  }

  /** The word that the user wants as it was typed. */
  findRevertedWord(context: TypedContext): string | null {
    const applied = this.#applied
    if (!applied) return null
    if (Date.now() - applied.completedAt > TYPO_REVERT_WINDOW_MS) {
      this.#applied = null
      return null
    }
    const { prefix, windowHandle, editedSinceFocus } = context
    if (!context.available || context.capturedAt <= applied.completedAt + SETTLE_MS) return null
    const isOtherWindow =
      windowHandle !== null && applied.windowHandle !== null && windowHandle !== applied.windowHandle
    // An undo may empty the field on its way back; a message that was sent leaves a new one.
    const isNewField = !prefix && !editedSinceFocus
    if (isOtherWindow || isNewField || !prefix.startsWith(applied.prefixBefore)) {
      this.#applied = null
      return null
    }
    if (Math.abs(prefix.length - applied.prefixLength) > REVERT_LENGTH_TOLERANCE) return null
    const rest = prefix.slice(applied.prefixBefore.length).trimStart()
    const { tailLength } = applied
    const reverted = applied.corrections.find(
      ({ from, to }) =>
        mayBeIgnored(from) && rest.startsWith(from) && detectTypoRevert(prefix, { from, to, tailLength }),
    )
    if (!reverted) return null
    this.#applied = null
    return reverted.from
  }
}
