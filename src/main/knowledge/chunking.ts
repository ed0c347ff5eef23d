/** Where this changes, so does `MOST_CHUNKS`. */
export const MAX_TEXT_LENGTH = 500_000
const CHUNK_LENGTH = 500
const OVERLAP = 50
const MIN_CHUNK_LENGTH = 10
const MAX_CHUNKS = 2000

/** Passages of a length that a model can compare. Their overlap keeps a sentence whole in one of two neighbours. */
export function chunkText(text: string): string[] {
  const length = Math.min(text.length, MAX_TEXT_LENGTH)
  const chunks: string[] = []
  for (let start = 0; start < length && chunks.length < MAX_CHUNKS; start += CHUNK_LENGTH - OVERLAP) {
    const end = Math.min(start + CHUNK_LENGTH, length)
    const chunk = text.slice(start, end).trim()
    if (chunk.length > MIN_CHUNK_LENGTH) chunks.push(chunk)
    if (end === length) break
  }
  return chunks
}
