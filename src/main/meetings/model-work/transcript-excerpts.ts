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

/** A text's neighbouring letters, by which words are found in all their forms and in any language. */
export function bigrams(text: string): Set<string> {
  const words = text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  return new Set(
    words.flatMap((word) => {
      const letters = [...word]
      return letters.length === 1 ? letters : letters.slice(1).map((letter, index) => `${letters[index]}${letter}`)
    }),
  )
}

/**
 * The pieces that have most in common with the question, in the order in which they were said. What few pieces have
 * tells more: in a long meeting nearly all have what "when" and "the" are made of.
 */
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
  const pieces = chunkTranscriptByLines(whole, Math.max(1, Math.min(chunkChars, budget))).map((text, index) => {
    return { text, index, pairs: bigrams(text), score: 0 }
  })
  for (const pair of bigrams(question)) {
    const having = pieces.filter(({ pairs }) => pairs.has(pair))
    for (const piece of having) piece.score += Math.log((pieces.length + 1) / having.length)
  }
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
