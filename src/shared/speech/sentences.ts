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
/** Whisper marks a change of speakers with it now and then, as in a written dialogue. */
const DASH = /(^|[.?!]\s+)[-–]\s+/g
const NEEDS_NO_BLANK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}、，]$/u

export const endsSentence = (text: string) => SENTENCE_END.test(text.trim())

/** Recognisers part their text where they like: makes each part one that ends where a sentence does. */
export function joinSentences<Segment extends Timed>(segments: readonly Segment[]): Segment[] {
  const joined: Segment[] = []
  for (const part of segments) {
    const segment = { ...part, text: part.text.trim().replace(DASH, '$1') }
    const last = joined.at(-1)
    const goesOn =
      last &&
      !endsSentence(last.text) &&
      segment.start - last.end < LONGEST_PAUSE &&
      last.text.length + segment.text.length < LONGEST_TEXT
    if (goesOn) {
      last.text += (NEEDS_NO_BLANK.test(last.text) ? '' : ' ') + segment.text
      last.end = segment.end
    } else joined.push(segment)
  }
  return joined
}
