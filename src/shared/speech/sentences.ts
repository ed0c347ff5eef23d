import { joinTexts } from '../typing/text/joined-texts.ts'

interface Timed {
  text: string
  /** In seconds. */
  start: number
  end: number
}

const SENTENCE_END = /[.?!…。？！]["'”’»」』)]*$/
/** After it, somebody begins anew, whatever the signs say. */
const LONGEST_PAUSE = 1.5
/** Some recognisers write no signs at all. */
const LONGEST_TEXT = 240
const DASH = /(^|[.?!]\s+)[-–]\s*(?=\p{L})/gu
/** "iPhone" stays so. */
const SMALL_LETTER = /^[a-zà-öø-ÿа-я](?!\p{Lu})/u

export const endsSentence = (text: string) => SENTENCE_END.test(text.trim())

/** Whisper marks a change of speakers with one now and then, as in a written dialogue. */
export const withoutDashes = (text: string) => text.replace(DASH, '$1')

/**
 * Recognisers part their text where they like: makes each part one that ends where a sentence does. One that follows a
 * whole sentence, as `before` tells of the first, begins with a capital.
 */
export function joinSentences<Segment extends Timed>(segments: readonly Segment[], before = ''): Segment[] {
  const joined: Segment[] = []
  for (const part of segments) {
    const segment = { ...part, text: withoutDashes(part.text.trim()) }
    const last = joined.at(-1)
    const goesOn =
      last &&
      !endsSentence(last.text) &&
      segment.start - last.end < LONGEST_PAUSE &&
      last.text.length + segment.text.length < LONGEST_TEXT
    if (goesOn) {
      last.text = joinTexts([last.text, segment.text])
      last.end = segment.end
    } else {
      const previous = last?.text ?? before
      if (!previous || endsSentence(previous)) {
        segment.text = segment.text.replace(SMALL_LETTER, (letter) => letter.toUpperCase())
      }
      joined.push(segment)
    }
  }
  return joined
}
