import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

const LAST_WORD = /\S*\s*$/

/** Remembers where a correction came too late for someone who wrote on, as while the dictionaries are being read. */
export class MissedWords {
  #before: string | null = null
  #windowHandle: number | null = null

  /** Of as many characters before the caret; by default the last word. */
  note({ prefix, windowHandle }: TypedContext, length = LAST_WORD.exec(prefix)?.[0].length ?? 0): void {
    if (this.#before !== null && windowHandle === this.#windowHandle && prefix.startsWith(this.#before)) return
    this.#before = prefix.slice(0, prefix.length - length)
    this.#windowHandle = windowHandle
  }

  forget(): void {
    this.#before = null
  }

  /** Those of the corrections that they still need. */
  among(corrections: readonly TypoCorrection[], { prefix, windowHandle }: TypedContext): TypoCorrection[] {
    const before = this.#before
    if (before === null || windowHandle !== this.#windowHandle || !prefix.startsWith(before)) return []
    return corrections.filter(({ start }) => start >= before.length)
  }
}

/** Remembers what was typed so quickly that the field wasn't read in between: nobody can have left it as it is. */
export class UnreadWords {
  readonly #words = new MissedWords()
  #read: TypedContext | null = null

  follow(context: TypedContext): void {
    const read = this.#read
    this.#read = context
    if (!read || read.windowHandle !== context.windowHandle || !context.prefix.startsWith(read.prefix)) return
    // A character takes a key at least, unless it was pasted.
    const keys = context.inputRevision - read.inputRevision
    if (context.prefix.length - read.prefix.length <= keys) this.#words.note(read)
  }

  forget(): void {
    this.#words.forget()
  }

  /** Only those in the wrong keyboard mode, which nobody leaves on purpose. */
  among(corrections: readonly TypoCorrection[], context: TypedContext): TypoCorrection[] {
    return this.#words.among(corrections, context).filter(({ source }) => source === 'layout')
  }
}
