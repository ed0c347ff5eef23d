import { withoutBold } from '../../shared/language/markdown-reading.ts'
import { splitSpokenSentences } from '../../shared/speech/sentences.ts'

/** What to speak of a finished text, sentence by sentence. */
export function splitFinishedText(text: string): string[] {
  return splitSpokenSentences(withoutMarkup(text))
    .map((sentence) => sentence.trim())
    .filter(Boolean)
}

/** Voices read the signs of Markdown aloud, and take the number of a point for a sentence. */
function withoutMarkup(text: string): string {
  return withoutBold(text)
    .replace(/^ *(?:```.*|[|: -]*---[|: -]*)$/gm, '')
    .replace(/\[([^\]]+)\]\([^)\s]+\)/g, '$1')
    .replace(/`+|^\s*(?:#{1,6}|[*-])\s+|^ *\||\| *$/gm, '')
    .replace(/ *\| */g, ', ')
    .replace(/^( *\d{1,2})\. /gm, '$1, ')
}
