import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import type { EmbeddedChunk, SqliteChunkStore } from './chunk-store.ts'
import type { OllamaEmbeddingAdapter } from './embeddings.ts'
import { knowsLanguage, type ModelScale } from './model-scale.ts'
import { closestChunks, isAboutWholeDocuments, joinByRank, similarityOf } from './ranking.ts'
import { isRelevant, weighWords } from './relevance.ts'
import type { ScaleKeeper } from './scale-keeper.ts'
import { unitVector } from './vectors.ts'

interface SearchOrder {
  question: string
  chunks: readonly EmbeddedChunk[]
  topK: number
  store: SqliteChunkStore
  embedder: Pick<OllamaEmbeddingAdapter, 'embed'>
  scales: ScaleKeeper
  /** Called after each wait: another account's passages are none of this one's. */
  requireSameAccount(): void
}

/** The passages that a question may be answered from, by their meaning and by their words, the best first. */
export async function findPassages(order: SearchOrder): Promise<RagSearchResult[]> {
  const { question, chunks, topK, store, embedder, scales, requireSameAccount } = order
  const vectors = await embedQuestion(question, new Set(chunks.map(({ model }) => model)), embedder)
  requireSameAccount()
  const fileNames = new Map(store.listDocuments().map(({ id, fileName }) => [id, fileName]))
  // What was removed in the meantime answers nothing any more.
  const present = chunks.filter(({ documentId }) => fileNames.has(documentId))
  const takesAll = isAboutWholeDocuments(question)
  const lists = [store.findByWords(question)]
  const scaleOfModel = new Map<string, ModelScale | undefined>()
  for (const [model, vector] of vectors) {
    const scale = await scales.scaleOf(model)
    scaleOfModel.set(model, scale)
    if (scale && !takesAll && !knowsLanguage(scale, question)) continue
    const comparable = present.filter((chunk) => chunk.model === model)
    lists.push((await closestChunks(vector, comparable)).map(({ chunk }) => chunk.id))
  }
  requireSameAccount()
  const ranked = joinByRank(lists)
  const wanted = new Set(ranked)
  const found = new Map(present.filter(({ id }) => wanted.has(id)).map((chunk) => [chunk.id, chunk]))

  const words = weighWords(question, present.length, (word) => store.countPassages(word))
  const results: RagSearchResult[] = []
  // The same file may have been added twice.
  const seen = new Set<string>()
  for (const id of ranked) {
    const chunk = found.get(id)
    const content = chunk && store.getContent(id)
    if (!content || seen.has(content)) continue
    if (seen.size === topK) break
    seen.add(content)
    const { documentId, model } = chunk
    const vector = vectors.get(model)
    const scale = scaleOfModel.get(model)
    const passage = { text: content, vector: chunk.vector }
    const canJudge = vector && scale && !takesAll
    if (canJudge && !isRelevant({ text: question, vector, words }, passage, scale)) continue
    const similarity = vector ? similarityOf(vector, chunk.vector) : 0
    results.push({ documentId, fileName: fileNames.get(documentId) ?? 'unknown', content, similarity })
  }
  return results
}

/** For each model that made vectors. One that is gone by now is done without, unless it was the only one. */
async function embedQuestion(
  text: string,
  models: ReadonlySet<string>,
  embedder: SearchOrder['embedder'],
): Promise<Map<string, Float32Array>> {
  const vectors = new Map<string, Float32Array>()
  let failure: unknown
  for (const model of models) {
    try {
      const vector = await embedder.embed({ text, model, kind: 'question' })
      vectors.set(model, unitVector(vector))
    } catch (thrown) {
      failure = thrown
    }
  }
  if (vectors.size === 0) throw failure
  return vectors
}
