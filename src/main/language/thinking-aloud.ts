const OPENED = /^\s*<think(?:ing)?>/i
const CLOSED = /<\/think(?:ing)?>\s*/gi
/** Without a tag before the room was used up. */
const MUSING = /^\s*(?:(?:okay|ok|alright|hmm+|wait),|let me\b|let['’]s\b|we need to\b|the user\b)/i
/** The longest closing tag but one character, which may have come with half of the tag. */
const PART_OF_TAG = 10

/** Some models think aloud although they are told not to, not all with an opening tag. The answer comes last. */
export function stripReasoningBlocks(text: string): string {
  const end = Array.from(text.matchAll(CLOSED)).at(-1)
  if (end) return text.slice(end.index + end[0].length).trim()
  return OPENED.test(text) ? '' : text.trim()
}

const thinkers = new Set<string>()
/** Those that don't say when they begin. */
const unannounced = new Set<string>()

export function thinksAloud(model: string): boolean {
  return thinkers.has(model)
}

/** Of a whole answer, or of one that was cut. Some servers hand out the thoughts apart from it. */
export function noteThoughts(model: string, text: string, thoughts: unknown, isCut: boolean): void {
  if (thoughts || OPENED.test(text) || text.search(CLOSED) !== -1 || (isCut && MUSING.test(text))) thinkers.add(model)
}

/**
 * Holds back what a model thinks aloud while its answer is coming. One that shows only by its closing tag that it
 * did is known from then on; whoever keeps its first answer still has to take the thoughts out.
 */
export class SpokenAnswer {
  readonly #model: string
  #held = ''
  /** Blanks between the thoughts and the answer belong to neither. */
  #isFresh = false
  #state: 'unknown' | 'thinking' | 'answering'

  constructor(model: string) {
    this.#model = model
    this.#state = unannounced.has(model) ? 'thinking' : 'unknown'
  }

  /** Answers what may be shown now. */
  add(piece: string): string {
    this.#held = this.#isFresh ? (this.#held + piece).trimStart() : this.#held + piece
    if (this.#state === 'unknown') {
      if (/^\s*(?:$|<[a-z]{0,8}$)/i.test(this.#held)) return ''
      this.#state = OPENED.test(this.#held) ? 'thinking' : 'answering'
    }
    const end = Array.from(this.#held.matchAll(CLOSED)).at(-1)
    if (end) {
      // With the tag, whoever has shown the thoughts already finds where they end.
      const tag = this.#state === 'answering' ? end[0].trim() : ''
      if (tag) unannounced.add(this.#model)
      this.#state = 'answering'
      this.#held = this.#held.slice(end.index + end[0].length)
      this.#isFresh = true
      if (tag) return tag
    }
    if (this.#state === 'thinking') return ''
    if (this.#held) this.#isFresh = false
    const tag = this.#held.slice(-PART_OF_TAG).lastIndexOf('<')
    return tag === -1
      ? this.#take(this.#held)
      : this.#take(this.#held, Math.max(0, this.#held.length - PART_OF_TAG) + tag)
  }

  /** The rest, once nothing more comes. */
  end(): string {
    const isThought = this.#state === 'thinking' && OPENED.test(this.#held)
    return isThought ? '' : this.#take(this.#held)
  }

  #take(text: string, length = text.length): string {
    this.#held = text.slice(length)
    return text.slice(0, length)
  }
}
