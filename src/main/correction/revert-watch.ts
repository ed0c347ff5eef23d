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
}

const TYPO_REVERT_WINDOW_MS = 30_000
/** A reading may still show the text in the middle of the change. */
const SETTLE_MS = 200
const REVERT_LENGTH_TOLERANCE = 12

/** Notices when the user puts the corrected word back. */
export class RevertWatch {
  #applied: AppliedTypoReplacement | null = null
  /** A busy program still shows the old word when the correction has long been sent. */
  #hasArrived = false

  follow(applied: AppliedTypoReplacement): void {
    this.#applied = applied
    this.#hasArrived = false
  }

  /** What the user does from now on takes nothing back. */
  end(): void {
    this.#applied = null
  }

  /** The word that the user wants as it was typed. */
  findRevertedWord({ available, prefix, windowHandle, capturedAt }: TypedContext): string | null {
    if (!this.#applied || !available) return null
    const { completedAt, corrections, prefixBefore, prefixLength, tailLength, ...applied } = this.#applied
    const isOtherWindow =
      windowHandle !== null && applied.windowHandle !== null && windowHandle !== applied.windowHandle
    if (isOtherWindow || !prefix.startsWith(prefixBefore) || steadyNow() - completedAt > TYPO_REVERT_WINDOW_MS) {
      this.end()
      return null
    }
    const rest = prefix.slice(prefixBefore.length).trimStart()
    this.#hasArrived ||= corrections.every(({ to }) => rest.includes(to))
    const isSettled = this.#hasArrived && capturedAt > completedAt + SETTLE_MS
    if (!isSettled || Math.abs(prefix.length - prefixLength) > REVERT_LENGTH_TOLERANCE) return null
    const reverted = corrections.find(
      ({ from, to }) =>
        mayBeIgnored(from) && rest.startsWith(from) && detectTypoRevert(prefix, { from, to, tailLength }),
    )
    if (reverted) this.end()
    return reverted?.from ?? null
  }
}
