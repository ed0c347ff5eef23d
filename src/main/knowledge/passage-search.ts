import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import { isUnspaced } from '../../shared/knowledge/search-words.ts'
import type { EmbeddedChunk, SqliteChunkStore } from './chunk-store.ts'
import type { OllamaEmbeddingAdapter } from './embeddings.ts'
import { forOtherLanguages, knowsLanguage, type ModelScale } from './model-scale.ts'
import { datesMeantBy } from './named-time.ts'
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

interface Passage {
  chunk: EmbeddedChunk
  content: string
}

/** Beside those in its own, which share its words. */
const MORE_FROM_OTHER_LANGUAGES = 3

/** The passages that a question may be answered from, by their meaning and by their words, the best first. */
export async function findPassages(order: SearchOrder): Promise<RagSearchResult[]> {
  const { question, chunks, topK, store, embedder, scales, requireSameAccount } = order
  const embedding = embedQuestion(question, new Set(chunks.map(({ model }) => model)), embedder)
  // While the model is busy: to name days in all languages takes a moment at first.
  const dates = datesMeantBy(question)
  const vectors = await embedding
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
    lists.push(...(await closestByLanguage({ text: question, vector }, comparable, takesAll ? undefined : scale)))
  }
  requireSameAccount()
  const ranked = joinByRank(lists)
  const judged = topK + (lists.length > vectors.size + 1 ? MORE_FROM_OTHER_LANGUAGES : 0)
  const dated = store.findByDates(dates)
  const wanted = new Set([...ranked, ...dated])
  const found = new Map(present.filter(({ id }) => wanted.has(id)).map((chunk) => [chunk.id, chunk]))
  const words = weighWords(question, present.length, (word) => store.countPassages(word))

  // The same file may have been added twice.
  const passages = new Map<string, Passage>()
  const read = (ids: readonly string[], most: number): Passage[] => {
    const some = new Set<Passage>()
    for (const id of ids) {
      if (some.size === most) break
      const chunk = found.get(id)
      const content = chunk && store.getContent(id)
      if (!content) continue
      const passage = passages.get(content) ?? { chunk, content }
      passages.set(content, passage)
      some.add(passage)
    }
    return [...some]
  }
  const hasToDoWithIt = ({ chunk, content: text }: Passage) => {
    const [vector, scale] = [vectors.get(chunk.model), scaleOfModel.get(chunk.model)]
    return !vector || !scale || isRelevant({ text: question, vector, words }, { text, vector: chunk.vector }, scale)
  }
  const ofThatTime = new Set(dated)
  const rankedOfThatTime = ranked.filter((id) => ofThatTime.has(id))
  const near = new Set([...read(rankedOfThatTime, judged), ...read(ranked, judged)])
  const relevant = takesAll ? [] : [...near].filter(hasToDoWithIt)
  // "What happened last month?" has no other words to be found by.
  const best = relevant.length > 0 ? relevant : read(takesAll && dated.length === 0 ? ranked : dated, topK)
  return best.slice(0, topK).map(({ chunk: { documentId, model, vector: passage }, content }) => {
    const vector = vectors.get(model)
    const similarity = vector ? similarityOf(vector, passage) : 0
    return { documentId, fileName: fileNames.get(documentId) ?? 'unknown', content, similarity }
  })
}

/**
 * Passages in another writing are a list of their own: the question has no words with them in common, and models find
 * texts of one language alike, so that they would all come behind.
 */
async function closestByLanguage(
  question: { text: string; vector: Float32Array },
  chunks: readonly EmbeddedChunk[],
  scale: ModelScale | undefined,
): Promise<string[][]> {
  const idsOf = async (vector: Float32Array, some: readonly EmbeddedChunk[]) =>
    (await closestChunks(vector, some)).map(({ chunk }) => chunk.id)
  const view = scale && forOtherLanguages(scale, question)
  const isQuestionUnspaced = isUnspaced(question.text)
  const { own = [], other = [] } = Object.groupBy(chunks, (chunk) =>
    !view || chunk.isUnspaced === isQuestionUnspaced ? 'own' : 'other',
  )
  return view && other.length > 0
    ? [await idsOf(question.vector, own), await idsOf(view, other)]
    : [await idsOf(question.vector, own)]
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
