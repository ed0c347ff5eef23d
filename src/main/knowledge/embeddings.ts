import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { EMBEDDING_MODELS } from '../../shared/knowledge/knowledge-state.ts'
import { embeddingCpuOptions } from '../language/local-llm-service.ts'
import { type HttpClient, patientFetch } from '../system/http-client.ts'

const TAGS_TIMEOUT_MS = 5000
const EMBED_TIMEOUT_MS = 30_000

interface EmbeddingOptions {
  /** Asked for every request, so that a changed setting applies to the next one. */
  serverUrl(): string
  fetchFn?: HttpClient
}

/** What a text is: models are trained to tell one from the other by what stands before it. */
type EmbeddedKind = 'question' | 'passage'

interface EmbeddingOrder {
  text: string
  model: string
  kind: EmbeddedKind
}

const PREFIXES: Record<string, Record<EmbeddedKind, string> | undefined> = {
  embeddinggemma: { question: 'task: search result | query: ', passage: 'title: none | text: ' },
  'nomic-embed-text': { question: 'search_query: ', passage: 'search_document: ' },
}

/** Turns texts into vectors with a model of the local model server. */
export class OllamaEmbeddingAdapter {
  readonly #serverUrl: () => string
  readonly #fetch: HttpClient

  constructor({ serverUrl, fetchFn = patientFetch }: EmbeddingOptions) {
    this.#serverUrl = serverUrl
    this.#fetch = fetchFn
  }

  /** The best model that is installed. */
  async ensureModel(signal?: AbortSignal): Promise<string> {
    const url = this.#serverUrl()
    const [model] = EMBEDDING_MODELS
    let names: string[]
    try {
      const response = await this.#fetch(`${url}/api/tags`, { signal: withDeadline(TAGS_TIMEOUT_MS, signal) })
      if (!response.ok) throw new Error(`HTTP ${response.status}`)
      names = modelNames(await response.json())
    } catch (thrown) {
      const message = `Ollama is not reachable at ${url}: ${causeOf(thrown)}`
      throw new VyraError(ErrorCode.RAGEmbeddingFailed, message, { reason: 'server_unreachable', model }).because(
        'knowledge.error.serverOff',
      )
    }
    const installed = EMBEDDING_MODELS.find((wanted) => names.some((name) => isSameOllamaModel(name, wanted)))
    if (installed) return installed
    const message = `Embedding model "${model}" is not installed in Ollama (run: ollama pull ${model})`
    throw new VyraError(ErrorCode.RAGEmbeddingFailed, message, { reason: 'model_missing', model }).because(
      'knowledge.error.modelMissing',
      { model },
    )
  }

  async embed({ text, model, kind }: EmbeddingOrder, signal?: AbortSignal): Promise<number[]> {
    try {
      const url = this.#serverUrl()
      const response = await this.#fetch(`${url}/api/embed`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({
          model,
          input: `${PREFIXES[model]?.[kind] ?? ''}${text}`,
          options: embeddingCpuOptions(url),
        }),
        signal: withDeadline(EMBED_TIMEOUT_MS, signal),
      })
      if (!response.ok) throw embeddingFailure(`Embed API error: ${response.status}`)
      const { embeddings } = (await response.json()) as { embeddings?: number[][] }
      const [vector] = embeddings ?? []
      if (!vector?.length) throw embeddingFailure('No embeddings returned')
      return vector
    } catch (thrown) {
      if (thrown instanceof VyraError) throw thrown
      throw embeddingFailure(`Embedding failed: ${causeOf(thrown)}`)
    }
  }
}

/** A name without a tag means the newest version. */
function isSameOllamaModel(installed: string, wanted: string): boolean {
  const tagged = (name: string) => (name.includes(':') ? name : `${name}:latest`)
  return tagged(installed) === tagged(wanted)
}

function modelNames(answer: unknown): string[] {
  const models = isRecord(answer) && Array.isArray(answer.models) ? answer.models : []
  return models.flatMap(({ name, model }) => [name, model]).filter((name) => typeof name === 'string')
}

function withDeadline(timeoutMs: number, signal: AbortSignal | undefined): AbortSignal {
  const deadline = AbortSignal.timeout(timeoutMs)
  return signal ? AbortSignal.any([signal, deadline]) : deadline
}

const embeddingFailure = (message: string) => new VyraError(ErrorCode.RAGEmbeddingFailed, message)
