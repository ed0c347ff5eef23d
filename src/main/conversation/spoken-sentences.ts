/** A sentence ends where a blank follows, so that "3.5" stays whole; full-width signs need none. */
const AFTER_AN_END = /(?<=[.!?])\s+|(?<=[。！？])\s*/

/** What to speak of a finished text, sentence by sentence. */
export function splitFinishedText(text: string): string[] {
  return withoutMarkup(text)
    .split(AFTER_AN_END)
    .filter((sentence) => sentence.trim())
}

/** Voices read the signs of Markdown aloud. */
function withoutMarkup(text: string): string {
  return text.replace(/\*\*|__|`+|^\s*(?:#{1,6}|[*-])\s+/gm, '')
}
