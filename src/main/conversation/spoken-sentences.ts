import { splitSpokenSentences } from '../../shared/speech/sentences.ts'

/** What to speak of a finished text, sentence by sentence. */
export function splitFinishedText(text: string): string[] {
  return splitSpokenSentences(withoutMarkup(text))
    .map((sentence) => sentence.trim())
    .filter(Boolean)
}

/** Voices read the signs of Markdown aloud. */
function withoutMarkup(text: string): string {
  return text.replace(/\*\*|__|`+|^\s*(?:#{1,6}|[*-])\s+/gm, '')
}
