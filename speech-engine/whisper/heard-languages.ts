import { BYTES_PER_SECOND } from '../loudness.ts'

/** Half a second of sound is like no other. */
const MARK_BYTES = 16_000
const REMEMBERED = 8
/** With less sound or less certainty Whisper takes one language for another too often. */
const LEAST_BYTES = 3 * BYTES_PER_SECOND
const LEAST_CERTAINTY = 0.8
/** One alone may be wrong. */
const LEAST_WITNESSES = 2
/** Behind the last of them may be a sentence in another language, but not in less. */
const SENTENCE_BYTES = 2 * BYTES_PER_SECOND

/**
 * The languages that previews of a recording were in. To find the language takes Whisper as long as to write
 * down the words, and the whole recording is in the one that its parts are in.
 */
export class HeardLanguages {
  readonly #heard: { mark: Buffer; bytesToEnd: number; language: string | undefined }[] = []

  /** Without a language where it was in several. */
  remember(pcm: Buffer, language: string | undefined, certainty: number): void {
    if (pcm.length < LEAST_BYTES || certainty < LEAST_CERTAINTY) return
    // A copy, since the recording's own memory is used again.
    const middle = Math.floor(pcm.length / 4) * 2
    const mark = Buffer.from(pcm.subarray(middle, middle + MARK_BYTES))
    this.#heard.push({ mark, bytesToEnd: pcm.length - middle, language })
    if (this.#heard.length > REMEMBERED) this.#heard.shift()
  }

  /** Undefined where too little of it was heard, or in more than one. */
  languageOf(pcm: Buffer): string | undefined {
    const witnesses = this.#heard.flatMap(({ mark, bytesToEnd, language }) => {
      const at = pcm.indexOf(mark)
      return at < 0 ? [] : [{ end: at + bytesToEnd, language }]
    })
    const end = Math.max(...witnesses.map((witness) => witness.end))
    const languages = new Set(witnesses.map(({ language }) => language))
    const isKnown = witnesses.length >= LEAST_WITNESSES && languages.size === 1 && pcm.length - end < SENTENCE_BYTES
    return isKnown ? witnesses[0]?.language : undefined
  }
}
