import { beginsSpokenSentence } from '../../../shared/speech/sentences.ts'
import type { TranscriptionSegment } from '../../../shared/speech/types.ts'

/** Words as text of their own are found no farther away than this, or one that isn't there would skip many. */
const FARTHEST_NEXT_WORD = 40
const PAUSE_SEC = 1.5

/**
 * Some services time every word, others every sentence. A transcript has a line for each timed piece, so the words
 * become sentences again: cut from the whole text, which alone has the punctuation and the blanks.
 */
export function joinToSentences(text: string, words: readonly TranscriptionSegment[]): TranscriptionSegment[] {
  const lowered = text.toLowerCase()
  const sentences: { from: number; words: TranscriptionSegment[] }[] = []
  let at = 0
  for (const word of words) {
    const last = sentences.at(-1)
    const found = lowered.indexOf(word.text.toLowerCase(), at)
    const isThere = found >= 0 && found <= at + FARTHEST_NEXT_WORD
    const before = last?.words.at(-1)
    const isNext = isThere && (beginsSpokenSentence(text, found) || word.start - (before?.end ?? 0) > PAUSE_SEC)
    if (!last) sentences.push({ from: 0, words: [word] })
    else if (isNext) sentences.push({ from: found, words: [word] })
    else last.words.push(word)
    if (isThere) at = found + word.text.length
  }
  return sentences.map(({ from, words: spoken }, index) => ({
    text: text.slice(from, sentences[index + 1]?.from).trim(),
    start: spoken[0]?.start ?? 0,
    end: spoken.at(-1)?.end ?? 0,
    confidence: spoken.reduce((sum, { confidence }) => sum + confidence, 0) / spoken.length,
  }))
}
