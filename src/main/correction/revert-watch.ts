import { mayBeIgnored } from '../../shared/correction/jamo-noise.ts'
import { detectTypoRevert } from '../../shared/correction/replacement-plan.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { steadyNow } from '../system/steady-clock.ts'

interface AppliedTypoReplacement {
  corrections: readonly TypoCorrection[]
  completedAt: number
  /** Lengths of the typed text and of the whole text before the caret. */
  tailLength: number
  prefixLength: number
  /** The text before what was replaced. */
  prefixBefore: string
  windowHandle: number | null
  /** How much the user had done by then. */
  inputRevision: number
}

const TYPO_REVERT_WINDOW_MS = 30_000
/** A reading may still show the text in the middle of the change. */
const SETTLE_MS = 200
const REVERT_LENGTH_TOLERANCE = 12

/** An undo may empty a field on its way back; a message that was sent leaves a new one. */
export const isNewField = ({ available, prefix, editedSinceFocus }: TypedContext) =>
  available && !prefix && !editedSinceFocus

/** Notices when the user puts the corrected word back. */
export class RevertWatch {
  #applied: AppliedTypoReplacement | null = null
  /** A busy program still shows the old word when the correction has long been sent. */
  #hasArrived = false

  follow(applied: AppliedTypoReplacement): void {
    this.#applied = applied
    this.#hasArrived = false
  }

  forget(): void {
    this.#applied = null
  }

  /** Someone who empties a field and begins again makes the same slip again, and wants it corrected again. */
  isWrittenAnew({ prefix, inputRevision }: TypedContext): boolean {
    if (!this.#applied || inputRevision === undefined) return false
    const { prefixBefore, tailLength, inputRevision: before } = this.#applied
    // Putting a word back takes its length twice.
    return inputRevision - before > prefix.length && prefixBefore.length >= 2 * tailLength && prefix !== ''
  }

  /** The word that the user wants as it was typed. */
  findRevertedWord(context: TypedContext): string | null {
    const applied = this.#applied
    if (!applied) return null
    if (steadyNow() - applied.completedAt > TYPO_REVERT_WINDOW_MS) {
      this.#applied = null
      return null
    }
    const { prefix, windowHandle } = context
    const { tailLength, corrections, prefixBefore } = applied
    const rest = prefix.startsWith(prefixBefore) ? prefix.slice(prefixBefore.length).trimStart() : null
    this.#hasArrived ||= rest !== null && corrections.every(({ to }) => rest.includes(to))
    if (!context.available || context.capturedAt <= applied.completedAt + SETTLE_MS) return null
    const isOtherWindow =
      windowHandle !== null && applied.windowHandle !== null && windowHandle !== applied.windowHandle
    if (isOtherWindow || isNewField(context) || rest === null) {
      this.#applied = null
      return null
    }
    if (!this.#hasArrived || Math.abs(prefix.length - applied.prefixLength) > REVERT_LENGTH_TOLERANCE) return null
    const reverted = corrections.find(
      ({ from, to }) =>
        mayBeIgnored(from) && rest.startsWith(from) && detectTypoRevert(prefix, { from, to, tailLength }),
    )
    if (!reverted) return null
    this.#applied = null
    return reverted.from
  }
}
