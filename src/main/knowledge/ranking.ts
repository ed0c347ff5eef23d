import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import { dayInWords } from '../../shared/language/day-in-words.ts'
import type { EmbeddedChunk } from './chunk-store.ts'

interface RankedChunk {
  id: string
  similarity: number
}

/** The passages closest to a question, best first; of equal ones the earlier. */
export function rankChunks(question: Float32Array, chunks: readonly EmbeddedChunk[], topK: number): RankedChunk[] {
  const best: RankedChunk[] = []
  for (const { id, vector } of chunks) {
    const similarity = cosineSimilarity(question, vector)
    // To sort them all would take as long as to compare them.
    if (best.length === topK && similarity <= (best.at(-1)?.similarity ?? 0)) continue
    best.splice(best.findLastIndex((other) => other.similarity >= similarity) + 1, 0, { id, similarity })
    best.splice(topK)
  }
  return best
}

/** What several searches have found, the best first: by places, because what the searches score can't be compared. */
export function joinByRank(lists: readonly (readonly string[])[]): string[] {
  const scores = new Map<string, number>()
  for (const ids of lists) {
    for (const [index, id] of ids.entries()) scores.set(id, (scores.get(id) ?? 0) + 1 / (index + 1))
  }
  return [...scores].toSorted(([, one], [, other]) => other - one).map(([id]) => id)
}

export function buildAnswerSystemPrompt(results: readonly RagSearchResult[]): string {
  const passages = results.map(({ fileName, content }, index) => `[${index + 1}] (${fileName})\n${content}`)
  return `You are a helpful assistant. Answer the user's question from the documents below. If they hold nothing relevant, say so. Answer in the language of the question. Today is ${dayInWords('en')}.

Documents:
${passages.join('\n\n')}`
}

/**
 * From -1 to 1, for a question's vector of length 1. Two sums at a time keep the processor busy: this runs over
 * every chunk at every question.
 */
function cosineSimilarity(question: Float32Array, passage: Int8Array): number {
  const { length } = question
  if (length !== passage.length) return 0
  let product = 0
  let otherProduct = 0
  let squares = 0
  let otherSquares = 0
  let index = 0
  for (; index + 1 < length; index += 2) {
    const one = passage[index] as number
    const other = passage[index + 1] as number
    product += (question[index] as number) * one
    otherProduct += (question[index + 1] as number) * other
    squares += one * one
    otherSquares += other * other
  }
  if (index < length) {
    const last = passage[index] as number
    product += (question[index] as number) * last
    squares += last * last
  }
  return squares + otherSquares === 0 ? 0 : (product + otherProduct) / Math.sqrt(squares + otherSquares)
}
