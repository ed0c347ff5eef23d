import { mayBeIgnored } from '../../shared/correction/jamo-noise.ts'
import { detectTypoRevert } from '../../shared/correction/replacement-plan.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import { hangulToLatin } from '../../shared/hangul/two-set-keyboard.ts'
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
  /** In a short line a word put back takes the same keys as the line written anew. */
  #doubted: { word: string; isThere: boolean } | null = null

  follow(applied: AppliedTypoReplacement): void {
    this.#applied = applied
    this.#hasArrived = false
    if (!applied.corrections.some(({ from }) => from === this.#doubted?.word)) this.#doubted = null
  }

  /** What the user does from now on takes nothing back. */
  end(): void {
    this.#applied = null
  }

  forget(): void {
    this.end()
    this.#doubted = null
  }

  /** Words that stay as they are until they are typed again. */
  get spared(): string[] {
    return this.#doubted?.isThere ? [this.#doubted.word] : []
  }

  /** Someone who empties a field and begins again makes the same slip again, and wants it corrected again. */
  isWrittenAnew(context: TypedContext): boolean {
    if (!this.#applied || !this.#mayBeWrittenAnew(context, this.#applied)) return false
    const { prefixBefore, tailLength } = this.#applied
    // Putting a word back takes its length twice.
    return prefixBefore.length >= 2 * tailLength && context.prefix !== ''
  }

  #mayBeWrittenAnew({ prefix, inputRevision }: TypedContext, applied: AppliedTypoReplacement): boolean {
    return inputRevision - applied.inputRevision > hangulToLatin(prefix).length
  }

  /** The word that the user wants as it was typed; for good unless it may only have been written anew. */
  findRevertedWord(context: TypedContext): { word: string; isForGood: boolean } | null {
    if (this.#doubted && context.available) this.#doubted.isThere &&= context.prefix.includes(this.#doubted.word)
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
    const word = reverted.from
    const isForGood = word === this.#doubted?.word || !this.#mayBeWrittenAnew(context, applied)
    this.#doubted = isForGood ? null : { word, isThere: true }
    return { word, isForGood }
  }
}
