const TO_LAST_END = /^[\s\S]*[.!?。！？]\s*/
const AFTER_AN_END = /(?<=[.!?。！？])\s+/

/** Cuts a reply that still streams into what can be spoken. */
export class SentenceCutter {
  readonly sentences: string[] = []
  #rest = ''

  add(piece: string): void {
    this.#rest += piece
    const complete = TO_LAST_END.exec(this.#rest)?.[0]
    if (complete === undefined) return
    this.#rest = this.#rest.slice(complete.length)
    this.#queue(complete)
  }

  finish(): void {
    this.#queue(this.#rest)
    this.#rest = ''
  }

  #queue(text: string): void {
    const sentence = withoutMarkup(text).trim()
    if (sentence) this.sentences.push(sentence)
  }
}

/** A finished text only ends a sentence where a blank follows, so that "3.5" stays whole. */
export function splitFinishedText(text: string): string[] {
  return withoutMarkup(text)
    .split(AFTER_AN_END)
    .filter((sentence) => sentence.trim())
}

/** Voices read the signs of Markdown aloud. */
function withoutMarkup(text: string): string {
  return text.replace(/\*\*|__|`+|^\s*(?:#{1,6}|[*-])\s+/gm, '')
}
