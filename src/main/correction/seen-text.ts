import { hangulToLatin } from '../../shared/hangul/two-set-keyboard.ts'
import { commonPrefixLength } from '../../shared/typing/text/typed-delta.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

/** The last keys of a quick typist may be heard of only after the text that they wrote. */
const LATE_KEYS = 3
const OPEN_WORDS = 3

/** Remembers up to where the text is left as it is: what stood there already, was pasted, or was seen and left. */
export class SeenText {
  #length = 0
  #read: TypedContext | null = null

  /** For every reading. */
  follow(context: TypedContext): void {
    const { prefix, windowHandle, typedKeys, editedSinceFocus } = context
    if (!context.available) return
    const read = this.#read
    this.#read = context
    const same = read?.windowHandle === windowHandle ? commonPrefixLength(read.prefix, prefix) : 0
    const keys = editedSinceFocus ? typedKeys - (read?.typedKeys ?? 0) + LATE_KEYS : 0
    const typedFrom = startOfTyped(prefix, keys)
    this.#length = typedFrom <= same ? Math.min(this.#length, same) : endOfWord(prefix, typedFrom)
  }

  /** For a text that somebody sees, with nothing in it to mend. Its last words may only make sense with the next ones. */
  leave(prefix: string): void {
    this.#length = Math.max(this.#length, [...prefix.matchAll(/\S+/g)].at(-OPEN_WORDS)?.index ?? 0)
  }

  /** For a text that the program itself has changed. */
  note(prefix: string): void {
    if (this.#read) this.#read = { ...this.#read, prefix }
  }

  forget(): void {
    this.#read = null
  }

  /** Whether it ends behind that. */
  isUnseen = ({ end }: { end: number }): boolean => end > this.#length
}

/** So many keys can have written no more than what follows. */
function startOfTyped(text: string, keys: number): number {
  let start = text.length
  for (let left = keys; left > 0 && start > 0; start -= 1) left -= hangulToLatin(text.charAt(start - 1)).length
  return start
}

const endOfWord = (text: string, index: number) => index + (/^\S*/.exec(text.slice(index))?.[0].length ?? 0)
