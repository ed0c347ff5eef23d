import { commonPrefixLength } from '../../shared/typing/text/typed-delta.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

const LAST_WORD = /\S*\s*$/

/**
 * Remembers how much stood there when the user last paused. Slips before that they have seen and left; those behind it
 * came too quickly one after another to be mended at once.
 */
export class SeenText {
  #length = 0
  #read: TypedContext | null = null

  /** For every reading. */
  follow(context: TypedContext): void {
    const { prefix, windowHandle, inputRevision } = context
    if (!context.available) return
    const read = this.#read
    this.#read = context
    if (read?.windowHandle !== windowHandle) {
      this.#length = prefix.replace(LAST_WORD, '').length
      return
    }
    const same = commonPrefixLength(read.prefix, prefix)
    // A character takes a key at least, unless it was pasted.
    const isTyped = prefix.length - same <= inputRevision - read.inputRevision
    this.#length = isTyped ? Math.min(this.#length, same) : prefix.length
  }

  /** For the text in which everything was mended that can be. */
  note(prefix: string): void {
    // A word without a blank behind it has not been looked at.
    this.#length = prefix.replace(/\S+$/, '').length
    if (this.#read) this.#read = { ...this.#read, prefix }
  }

  forget(): void {
    this.#read = null
  }

  /** Whether it ends behind that. */
  isUnseen = ({ end }: { end: number }): boolean => end > this.#length
}
