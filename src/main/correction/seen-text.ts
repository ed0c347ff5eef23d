import { commonPrefixLength } from '../../shared/typing/text/typed-delta.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

/** The last keys of a quick typist may be heard of only after the text that they wrote. */
const LATE_KEYS = 3

/**
 * Remembers up to where the text is left as it is: what stood there when the user last paused, who has seen its slips,
 * and what was pasted. What is behind came too quickly to be mended at once.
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
    // A character takes a key at least, unless it was pasted.
    const keys = inputRevision - (read?.inputRevision ?? 0)
    if (read?.windowHandle !== windowHandle) {
      this.#length = withoutOpenWord(prefix.slice(0, Math.max(0, prefix.length - keys))).length
      return
    }
    const same = commonPrefixLength(read.prefix, prefix)
    const isTyped = prefix.length - same <= keys + LATE_KEYS
    this.#length = isTyped ? Math.min(this.#length, same) : prefix.length
  }

  /** For the text in which everything was mended that can be. */
  note(prefix: string): void {
    this.#length = withoutOpenWord(prefix).length
    if (this.#read) this.#read = { ...this.#read, prefix }
  }

  forget(): void {
    this.#read = null
  }

  /** Whether it ends behind that. */
  isUnseen = ({ end }: { end: number }): boolean => end > this.#length
}

/** A word without a blank behind it has not been looked at. */
const withoutOpenWord = (text: string) => text.replace(/\S+$/, '')
