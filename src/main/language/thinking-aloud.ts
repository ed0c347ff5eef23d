const OPENED = /^\s*<think(?:ing)?>/i
const THOUGHTS = /^.*<\/think(?:ing)?>\s*/is

/** Some models think aloud although they are told not to, not all with an opening tag. The answer comes last. */
export function stripReasoningBlocks(text: string): string {
  const answer = text.replace(THOUGHTS, '')
  return OPENED.test(answer) ? '' : answer.trim()
}

/** Holds back what a model thinks aloud before its answer, while that is coming. */
export class SpokenAnswer {
  #held = ''
  #isAnswering = false
  #hasThought = false

  get hasThought(): boolean {
    return this.#hasThought
  }

  /** Answers what may be shown now. */
  add(piece: string): string {
    if (this.#isAnswering) return piece
    this.#held += piece
    this.#hasThought ||= OPENED.test(this.#held)
    const answer = this.#hasThought ? this.#held.replace(THOUGHTS, '') : this.#held
    // A tag may come in pieces.
    if (OPENED.test(answer) || /^\s*(?:<[a-z]{0,8})?$/i.test(answer)) return ''
    this.#isAnswering = true
    return answer
  }

  /** The rest, once nothing more comes. */
  end(): string {
    return this.#isAnswering || this.#hasThought ? '' : this.#held
  }
}
