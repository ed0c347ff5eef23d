import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { SqliteChunkStore } from './chunk-store.ts'
import type { OllamaEmbeddingAdapter } from './embeddings.ts'
import { type ModelScale, measureScale } from './model-scale.ts'

const log = getLogger('ScaleKeeper')

/** Measures each embedding model once, which takes as long as a few pages of a document. */
export class ScaleKeeper {
  readonly #store: SqliteChunkStore
  readonly #embedder: Pick<OllamaEmbeddingAdapter, 'embedAll'>
  readonly #finding = new Map<string, Promise<ModelScale | undefined>>()

  constructor(store: SqliteChunkStore, embedder: Pick<OllamaEmbeddingAdapter, 'embedAll'>) {
    this.#store = store
    this.#embedder = embedder
  }

  /** Nothing when the model can't be measured now. */
  async scaleOf(model: string): Promise<ModelScale | undefined> {
    const finding = this.#finding.get(model) ?? this.#find(model)
    this.#finding.set(model, finding)
    return finding.finally(() => this.#finding.delete(model))
  }

  async #find(model: string): Promise<ModelScale | undefined> {
    try {
      const known = this.#store.getScale(model)
      // Early versions didn't look at languages.
      if (known?.languages) return known
      const scale = await measureScale((texts, kind) => this.#embedder.embedAll(texts, model, kind))
      this.#store.setScale(model, scale)
      return scale
    } catch (thrown) {
      log.warn(`Embedding model ${model} not measured: ${causeOf(thrown)}`)
    }
  }
}
