import type { RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import type { EmbeddedChunk, SqliteChunkStore } from './chunk-store.ts'
import type { OllamaEmbeddingAdapter } from './embeddings.ts'
import { knowsLanguage, type ModelScale, matterOfQuestion } from './model-scale.ts'
import { datesMeantBy } from './named-time.ts'
import { asksOnlyForTime, closestChunks, isAboutWholeDocuments, joinByRank, similarityOf } from './ranking.ts'
import { hasWordsOf, isRelevant, weighWords } from './relevance.ts'
import type { ScaleKeeper } from './scale-keeper.ts'
import { unitVector } from './vectors.ts'

/** Answers in another language often come behind many in the question's own. */
const MOST_JUDGED = 20

interface SearchOrder {
  question: string
  isTranslated?: boolean
  chunks: readonly EmbeddedChunk[]
  topK: number
  store: SqliteChunkStore
  embedder: Pick<OllamaEmbeddingAdapter, 'embed'>
  scales: ScaleKeeper
  /** Called after each wait: another account's passages are none of this one's. */
  requireSameAccount(): void
}

interface Findings {
  /** The best first. */
  results: RagSearchResult[]
  /** Else a better answer may stand in another language. */
  isSure: boolean
}

/** The passages that a question may be answered from, by their meaning and by their words. */
export async function findPassages(order: SearchOrder): Promise<Findings> {
  const { question, isTranslated, chunks, topK, store, embedder, scales, requireSameAccount } = order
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
    const matter = scale ? matterOfQuestion(scale, vector) : vector
    lists.push((await closestChunks(matter, comparable)).map(({ chunk }) => chunk.id))
  }
  requireSameAccount()
  const ranked = joinByRank(lists)
  const dated = store.findByDates(dates)
  const wanted = new Set([...ranked, ...dated])
  const found = new Map(present.filter(({ id }) => wanted.has(id)).map((chunk) => [chunk.id, chunk]))
  const words = weighWords(question, present.length, (word) => store.countPassages(word))

  // By their texts: the same file may have been added twice.
  const read = (ids: readonly string[], most = topK) => {
    const passages = new Map<string, EmbeddedChunk>()
    for (const id of ids) {
      if (passages.size === most) break
      const chunk = found.get(id)
      const text = chunk && store.getContent(id)
      if (text && !passages.has(text)) passages.set(text, chunk)
    }
    return passages
  }
  const hasToDoWithIt = ([text, chunk]: [string, EmbeddedChunk]) => {
    const [vector, scale] = [vectors.get(chunk.model), scaleOfModel.get(chunk.model)]
    const passage = { text, vector: chunk.vector }
    return !vector || !scale || isRelevant({ text: question, vector, words, isTranslated }, passage, scale)
  }
  const ofThatTime = new Set(dated)
  const near = new Map([...read(ranked.filter((id) => ofThatTime.has(id))), ...read(ranked, MOST_JUDGED)])
  const relevant = takesAll ? [] : [...near].filter(hasToDoWithIt)
  const withoutTopic = takesAll && dated.length === 0 ? ranked : takesAll || asksOnlyForTime(question) ? dated : []
  const ofBoth = relevant.filter(([, { id }]) => ofThatTime.has(id))
  const best = [...new Map([...ofBoth, ...read(withoutTopic), ...relevant])]
  const results = best.slice(0, topK).map(([content, { documentId, model, vector: passage }]) => {
    const vector = vectors.get(model)
    const similarity = vector ? similarityOf(vector, passage) : 0
    return { documentId, fileName: fileNames.get(documentId) ?? 'unknown', content, similarity }
  })
  const isSure = withoutTopic.length > 0 || relevant.some(([text]) => hasWordsOf(words, text))
  return { results, isSure }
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
