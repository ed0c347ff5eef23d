import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import type { EmbeddedChunk, SqliteChunkStore } from './chunk-store.ts'
import type { OllamaEmbeddingAdapter } from './embeddings.ts'
import { joinByRank, rankChunks } from './ranking.ts'
import { unitVector } from './vectors.ts'

const MOST_CANDIDATES = 50

interface SearchOrder {
  question: string
  chunks: readonly EmbeddedChunk[]
  topK: number
  store: SqliteChunkStore
  embedder: Pick<OllamaEmbeddingAdapter, 'embed'>
}

/** The passages closest to a question by their meaning, joined with those that have its words; the best first. */
export async function findPassages(order: SearchOrder): Promise<RagSearchResult[]> {
  const { question, chunks, topK, store, embedder } = order
  const vectors = await embedQuestion(question, chunks, embedder)
  const lists = [store.findByWords(question)]
  const similarities = new Map<string, number>()
  for (const [model, vector] of vectors) {
    const comparable = chunks.filter((chunk) => chunk.model === model)
    const closest = rankChunks(vector, comparable, MOST_CANDIDATES)
    lists.push(closest.map(({ id }) => id))
    for (const { id, similarity } of closest) similarities.set(id, similarity)
  }
  // By their texts: the same file may have been added twice.
  const results = new Map<string, RagSearchResult>()
  for (const id of joinByRank(lists)) {
    if (results.size === topK) break
    const passage = store.getPassage(id)
    if (!passage || results.has(passage.content)) continue
    results.set(passage.content, { ...passage, similarity: similarities.get(id) ?? 0 })
  }
  return [...results.values()]
}

/** By each model that made vectors. One that is gone by now is done without, unless it was the only one. */
async function embedQuestion(
  text: string,
  chunks: readonly EmbeddedChunk[],
  embedder: SearchOrder['embedder'],
): Promise<Map<string, Float32Array>> {
  const vectors = new Map<string, Float32Array>()
  let failure: unknown
  for (const model of new Set(chunks.map((chunk) => chunk.model))) {
    try {
      vectors.set(model, unitVector(await embedder.embed({ text, model, kind: 'question' })))
    } catch (thrown) {
      failure = thrown
    }
  }
  if (vectors.size === 0) throw failure
  return vectors
}
