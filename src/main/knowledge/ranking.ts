import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'

export interface EmbeddedChunk {
  documentId: string
  content: string
  vector: Float32Array
  /** Of the vector, kept because every question needs it. */
  norm: number
}

type Vector = ArrayLike<number>

export function normOf(vector: Vector): number {
  return Math.sqrt(dotProduct(vector, vector))
}

export function cosineSimilarity(one: Vector, other: Vector): number {
  return similarity(one, normOf(one), other, normOf(other))
}

/** The chunks closest to a question, best first; of equal ones the earlier. */
export function rankChunks(
  question: Vector,
  chunks: readonly EmbeddedChunk[],
  fileNames: ReadonlyMap<string, string>,
  topK: number,
): RagSearchResult[] {
  const norm = normOf(question)
  return chunks
    .map((chunk) => ({ chunk, similarity: similarity(question, norm, chunk.vector, chunk.norm) }))
    .sort((one, other) => other.similarity - one.similarity)
    .slice(0, topK)
    .map(({ chunk: { documentId, content }, similarity }) => ({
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

function similarity(one: Vector, normOfOne: number, other: Vector, normOfOther: number): number {
  const norms = normOfOne * normOfOther
  return one.length === other.length && norms !== 0 ? dotProduct(one, other) / norms : 0
}

/** Four sums at a time keep the processor busy: this runs over every chunk at every question. */
function dotProduct(one: Vector, other: Vector): number {
  let [a, b, c, d] = [0, 0, 0, 0]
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
