/** Half a second of sound is like no other. */
const MARK_BYTES = 16_000
const REMEMBERED = 8
/** With less sound or less certainty Whisper takes one language for another too often. */
const LEAST_BYTES = 3 * 32_000
const LEAST_CERTAINTY = 0.8
/** One alone may be wrong. */
const LEAST_WITNESSES = 2

/**
 * The languages that previews of a recording were in. To find the language takes Whisper as long as to write
 * down the words, and the whole recording is in the one that its parts are in.
 */
export class HeardLanguages {
  readonly #heard: { mark: Buffer; language: string }[] = []

  remember(pcm: Buffer, language: string, certainty: number): void {
    if (pcm.length < LEAST_BYTES || certainty < LEAST_CERTAINTY) return
    // A copy, since the recording's own memory is used again.
    const middle = Math.floor(pcm.length / 4) * 2
    this.#heard.push({ mark: Buffer.from(pcm.subarray(middle, middle + MARK_BYTES)), language })
    if (this.#heard.length > REMEMBERED) this.#heard.shift()
  }

  /** Undefined where too little of it was heard, or in more than one. */
  languageOf(pcm: Buffer): string | undefined {
    const languages = this.#heard.filter(({ mark }) => pcm.includes(mark)).map(({ language }) => language)
    return languages.length >= LEAST_WITNESSES && new Set(languages).size === 1 ? languages[0] : undefined
  }
}
