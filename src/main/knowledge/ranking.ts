import { setImmediate as nextTurn } from 'node:timers/promises'
import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import type { EmbeddedChunk } from './chunk-store.ts'
import { searchWords } from './search-words.ts'

/** Comparing the vectors of a large collection in one go would hold up the hotkeys. */
const COMPARED_AT_ONCE = 2000
const MOST_CANDIDATES = 50
/** Enough to see how close passages come that only happen to be there. */
const MOST_COMPARED = 300
/** How much less the tenth of a list counts than its first: half as much. */
const RANK_OFFSET = 10
/** A word may mean many things, and a Korean pair of letters stands in many words. */
const WORDS_WEIGHT = 0.5
/** Tried with questions that documents answer and others. */
const LEAST_RELEVANCE = 1.2
const SHARED_WORDS_WEIGHT = 2

export interface RankedChunk {
  chunk: EmbeddedChunk
  similarity: number
}

/** What is closest to a question, best first; of equal ones the earlier. Vectors of another length score 0. */
export async function closestChunks(
  question: Float32Array,
  chunks: readonly EmbeddedChunk[],
  count = MOST_COMPARED,
): Promise<RankedChunk[]> {
  const best: RankedChunk[] = []
  for (let start = 0; start < chunks.length; start += COMPARED_AT_ONCE) {
    for (const chunk of chunks.slice(start, start + COMPARED_AT_ONCE)) {
      const similarity = similarityOf(question, chunk.vector)
      if (best.length >= count && similarity <= (best.at(-1)?.similarity ?? 0)) continue
      const place = best.findIndex((other) => similarity > other.similarity)
      best.splice(place === -1 ? best.length : place, 0, { chunk, similarity })
      if (best.length > count) best.pop()
    }
    await nextTurn()
  }
  return best
}

/** Ids that several searches have found, the best first: by their places, because what they score can't be compared. */
export function joinByRank(byMeaning: readonly (readonly string[])[], byWords: readonly string[]): string[] {
  const scores = new Map<string, number>()
  const add = (ids: readonly string[], weight: number) => {
    for (const [place, id] of ids.entries()) scores.set(id, (scores.get(id) ?? 0) + weight / (RANK_OFFSET + place))
  }
  for (const ids of byMeaning) add(ids.slice(0, MOST_CANDIDATES), 1)
  add(byWords, WORDS_WEIGHT)
  return [...scores].toSorted(([, one], [, other]) => other - one).map(([id]) => id)
}

/**
 * Whether a passage has to do with the question: it stands out from the crowd that is behind the closest ones, or
 * has the question's words. What similarity means differs from model to model, and few passages are no crowd.
 */
export function isRelevant(
  { similarity, content }: Pick<RagSearchResult, 'similarity' | 'content'>,
  question: string,
  closest: readonly RankedChunk[],
): boolean {
  const near = closest[MOST_CANDIDATES - 1]?.similarity
  const far = closest[MOST_COMPARED - 1]?.similarity
  if (near === undefined || far === undefined || near === far) return true
  const asked = [...new Set(searchWords(question))]
  const words = new Set(searchWords(content))
  const shared = asked.filter((word) => words.has(word)).length / Math.max(1, asked.length)
  return (similarity - near) / (near - far) + SHARED_WORDS_WEIGHT * shared >= LEAST_RELEVANCE
}

export function buildAnswerSystemPrompt(results: readonly RagSearchResult[]): string {
  const passages = results.map(({ fileName, content }, index) => `[${index + 1}] (${fileName})\n${content}`)
  return `You are a helpful assistant. Answer the user's question based on the documents below. If the documents hold nothing relevant to it, say so. Answer in the language of the question.

Documents:
${passages.join('\n\n')}`
}

/**
 * From -1 to 1, for a question's vector of length 1. Two sums at a time keep the processor busy: this runs over
 * every chunk at every question.
 */
export function similarityOf(question: Float32Array, passage: Int8Array): number {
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
