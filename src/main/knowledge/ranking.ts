import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'

export interface EmbeddedChunk {
  documentId: string
  content: string
  vector: Float32Array
  /** Of the vector, kept because every question needs it. */
  norm: number
}

export function normOf(vector: Float32Array): number {
  return Math.sqrt(dotProduct(vector, vector))
}

/** The chunks closest to a question, best first; of equal ones the earlier. */
export function rankChunks(
  question: readonly number[],
  chunks: readonly EmbeddedChunk[],
  fileNames: ReadonlyMap<string, string>,
  topK: number,
): RagSearchResult[] {
  // One kind of numbers on both sides: mixed ones are compared several times slower.
  const vector = new Float32Array(question)
  const norm = normOf(vector)
  const best: { chunk: EmbeddedChunk; similarity: number }[] = []
  for (const chunk of chunks) {
    const similarity = cosineSimilarity(vector, norm, chunk.vector, chunk.norm)
    if (best.length >= topK && similarity <= (best.at(-1)?.similarity ?? 0)) continue
    const place = best.findIndex((other) => similarity > other.similarity)
    best.splice(place === -1 ? best.length : place, 0, { chunk, similarity })
    if (best.length > topK) best.pop()
  }
  return best.map(({ chunk: { documentId, content }, similarity }) => ({
    documentId,
    fileName: fileNames.get(documentId) ?? 'unknown',
    content,
    similarity,
  }))
}

export function buildAnswerSystemPrompt(results: readonly RagSearchResult[]): string {
  const passages = results.map(({ fileName, content }, index) => `[${index + 1}] (${fileName})\n${content}`)
  return `You are a helpful assistant. Answer the user's question based on the documents below. If the documents hold nothing relevant to it, say so. Answer in the language of the question.

Documents:
${passages.join('\n\n')}`
}

/** Vectors of different models can't be compared. */
function cosineSimilarity(one: Float32Array, normOfOne: number, other: Float32Array, normOfOther: number): number {
  const norms = normOfOne * normOfOther
  return one.length === other.length && norms !== 0 ? dotProduct(one, other) / norms : 0
}

/** Four sums at a time keep the processor busy: this runs over every chunk at every question. */
function dotProduct(one: Float32Array, other: Float32Array): number {
  let a = 0
  let b = 0
  let c = 0
  let d = 0
  const { length } = one
  let index = 0
  for (; index + 3 < length; index += 4) {
    a += (one[index] as number) * (other[index] as number)
    b += (one[index + 1] as number) * (other[index + 1] as number)
    c += (one[index + 2] as number) * (other[index + 2] as number)
    d += (one[index + 3] as number) * (other[index + 3] as number)
  }
  for (; index < length; index++) a += (one[index] as number) * (other[index] as number)
  return a + b + c + d
}
