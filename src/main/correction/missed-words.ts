import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

const LAST_WORD = /\S*\s*$/

/** Remembers where words were written faster than they could be examined, as while the dictionaries are being read. */
export class MissedWords {
  #before: string | null = null
  #windowHandle: number | null = null

  note({ prefix, windowHandle }: TypedContext): void {
    if (this.#before !== null && windowHandle === this.#windowHandle && prefix.startsWith(this.#before)) return
    this.#before = prefix.replace(LAST_WORD, '')
    this.#windowHandle = windowHandle
  }

  forget(): void {
    this.#before = null
  }

  /** What is wrong in them. From then on the user has seen them as they are. */
  takeFrom(corrections: readonly TypoCorrection[], { prefix, windowHandle }: TypedContext): TypoCorrection[] {
    const before = this.#before
    this.#before = null
    if (before === null || windowHandle !== this.#windowHandle || !prefix.startsWith(before)) return []
    return corrections.filter(({ start }) => start >= before.length)
  }
}
