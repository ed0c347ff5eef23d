import { chunkTranscriptByLines } from '../../../shared/meetings/text-chunking.ts'

const MEETING_EXCERPT_CHUNK_CHARS = 1200
const EXCERPT_SEPARATOR = '\n…\n'

export interface TranscriptExcerpts {
  text: string
  /** Whether that is the whole transcript. */
  complete: boolean
  includedChunks: number
  totalChunks: number
}

/** Pairs of neighbouring characters: Korean words keep most of theirs whatever particle follows. */
export function bigrams(text: string): Set<string> {
  const grams = new Set<string>()
  const words = text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .split(' ')
  for (const word of words) {
    const characters = [...word]
    if (characters.length === 1) grams.add(word)
    for (let index = 1; index < characters.length; index++) {
      grams.add(`${characters[index - 1]}${characters[index]}`)
    }
  }
  return grams
}

/** The pieces that have most in common with the question, in the order in which they were said. */
export function selectTranscriptExcerpts(
  transcript: string,
  question: string,
  budget: number,
  chunkChars = MEETING_EXCERPT_CHUNK_CHARS,
): TranscriptExcerpts {
  const whole = transcript.trim()
  if (whole.length <= budget) {
    const chunks = whole ? 1 : 0
    return { text: whole, complete: true, includedChunks: chunks, totalChunks: chunks }
  }
  const asked = [...bigrams(question)]
  const pieces = chunkTranscriptByLines(whole, Math.max(1, Math.min(chunkChars, budget))).map((text, index) => {
    const grams = bigrams(text)
    return { text, index, score: asked.filter((gram) => grams.has(gram)).length }
  })
  let length = 0
  const chosen: typeof pieces = []
  for (const piece of pieces.toSorted((one, other) => other.score - one.score || one.index - other.index)) {
    const cost = piece.text.length + (chosen.length > 0 ? EXCERPT_SEPARATOR.length : 0)
    if (length + cost > budget) continue
    length += cost
    chosen.push(piece)
  }
  const inOrder = chosen.sort((one, other) => one.index - other.index)
  return {
    text: inOrder.map(({ text }) => text).join(EXCERPT_SEPARATOR),
    complete: chosen.length === pieces.length,
    includedChunks: chosen.length,
    totalChunks: pieces.length,
  }
}
