import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { basename, extname } from 'node:path'
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { causeOf, ErrorCode, reasonOf, VyraError, wrapError } from '../../shared/errors.ts'
import type {
  KnowledgeFileType,
  RagDocument,
  RagIndexFailure,
  RagQueryResult,
  RagStateInfo,
} from '../../shared/knowledge/knowledge-state.ts'
import { currentAccountScope } from '../data/account-scope.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getOllamaServerUrl } from '../language/local-model-server.ts'
import { getLogger } from '../system/logger.ts'
import { SqliteChunkStore } from './chunk-store.ts'
import { chunkText } from './chunking.ts'
import { fileTypeForExtension } from './document-kind.ts'
import { OllamaEmbeddingAdapter } from './embeddings.ts'
import { extractText } from './extraction.ts'
import { findPassages } from './passage-search.ts'
import { buildAnswerSystemPrompt } from './ranking.ts'
import { planRemoteDocument, type RemoteKnowledgeDocument } from './remote-document.ts'

const log = getLogger('RAGService')

const DEFAULT_TOP_K = 5
const MIN_TEXT_LENGTH = 20
/** After each chunk, so that a large document leaves room for everything else. */
const INDEX_YIELD_MS = 10

interface RAGServiceDeps {
  store: SqliteChunkStore
  embedder: Pick<OllamaEmbeddingAdapter, 'ensureModel' | 'embed'>
  answerer: () => Pick<ReturnType<typeof getLlmGateway>, 'generate'>
  notify: typeof safeSendToRenderer
  extractText: (path: string, kind: KnowledgeFileType) => Promise<string>
  yieldMs: number
}

function defaultRAGServiceDeps(): RAGServiceDeps {
  return {
    store: new SqliteChunkStore(),
    embedder: new OllamaEmbeddingAdapter({ serverUrl: getOllamaServerUrl }),
    answerer: getLlmGateway,
    notify: safeSendToRenderer,
    extractText,
    yieldMs: INDEX_YIELD_MS,
  }
}

interface IndexOptions {
  /** Embeds anew what has a vector already. */
  force?: boolean
  /** In the background, of which nobody has to hear. */
  isUnasked?: boolean
}

type NamedDocument = Pick<RagDocument, 'id' | 'fileName'>

/** Answers questions from the user's own documents, which it cuts into passages and embeds on this device. */
export class RAGService extends EventEmitter<{ 'index-failed': [RagIndexFailure] }> {
  readonly #deps: RAGServiceDeps
  #activeIndexing = 0
  #activeQueries = 0
  /** The newest run of each document that is being embedded. No number is ever used twice. */
  readonly #indexRuns = new Map<string, number>()
  #lastRun = 0
  #isCatchingUp = false
  /** Models, documents and how far these were when it was tried: what doesn't get on isn't tried without end. */
  readonly #attempts = new Set<string>()

  constructor(deps: Partial<RAGServiceDeps> = {}) {
    super()
    this.#deps = { ...defaultRAGServiceDeps(), ...deps }
  }

  get state(): RagStateInfo['state'] {
    if (this.#activeIndexing > 0) return 'indexing'
    return this.#activeQueries > 0 ? 'querying' : 'idle'
  }

  getStateInfo(): RagStateInfo {
    return { state: this.state, ...this.#deps.store.counts() }
  }

  getDocuments(): RagDocument[] {
    this.#catchUp().catch((thrown) => log.warn(`Documents left as they are: ${causeOf(thrown)}`))
    return this.#deps.store.listDocuments()
  }

  /** Answers once the document is stored; its embedding goes on. */
  async addDocument(filePath: string): Promise<RagDocument> {
    const { store } = this.#deps
    const requireSameAccount = accountGuard(ErrorCode.RAGIndexingFailed)
    const extension = extname(filePath).toLowerCase()
    const fileType = fileTypeForExtension(extension)
    if (!fileType) {
      const message = `Unsupported format: ${extension || 'none'}. Supported: .txt, .md, .pdf, .docx`
      throw new VyraError(ErrorCode.RAGUnsupportedFormat, message).because('knowledge.error.format')
    }
    const fileName = basename(filePath).normalize('NFC')
    const text = await this.#deps.extractText(filePath, fileType).catch((thrown) => {
      throw wrapError(thrown, ErrorCode.RAGIndexingFailed, 'Text extraction failed')
    })
    requireReadable(text)
    requireSameAccount()
    log.info(`RAG text extracted: ${fileName} (${text.length} chars)`)
    const chunks = chunkText(text)
    if (chunks.length === 0) throw indexingFailure('Document produced no valid text chunks')
    const document: RagDocument = {
      id: randomUUID(),
      fileName,
      filePath,
      fileType,
      chunkCount: chunks.length,
      indexed: false,
      indexedAt: null,
      addedAt: Date.now(),
    }
    store.atOnce(() => {
      store.insertDocument(document)
      store.replaceChunks(document.id, chunks)
    })
    syncQueue.pushOne('knowledge_documents', document.id)
    this.#embedStoredChunks(document).catch((thrown) => log.error(`Indexing failed for ${fileName}:`, thrown))
    return document
  }

  /** Answers when the document is embedded anew. */
  async reindex(documentId: string): Promise<void> {
    const { store } = this.#deps
    const document = this.#requireDocument(documentId)
    const { filePath, fileType } = document
    if (!filePath || !existsSync(filePath)) return this.#embedStoredChunks(document, { force: true })

    const requireSameAccount = accountGuard(ErrorCode.RAGIndexingFailed)
    const text = await this.#deps.extractText(filePath, fileType)
    requireSameAccount()
    const chunks = chunkText(text)
    requireReadable(chunks.length > 0 ? text : '')
    store.updateDocument(documentId, { indexed: false })
    await store.dropEarlyVectors(documentId)
    requireSameAccount()
    store.atOnce(() => {
      // It may have been removed while its file was read.
      this.#requireDocument(documentId)
      store.updateDocument(documentId, { chunkCount: chunks.length, indexed: false })
      store.replaceChunks(documentId, chunks)
    })
    syncQueue.pushOne('knowledge_documents', documentId)
    await this.#embedStoredChunks(document)
  }

  removeDocument(documentId: string): void {
    // Else a program that ends in between gets the document back from the account.
    this.#deps.store.atOnce(() => {
      this.removeRemote(documentId)
      syncQueue.pushDelete('knowledge_documents', documentId)
    })
    log.info(`RAG document removed: ${documentId}`)
  }

  async query(query: string, topK = DEFAULT_TOP_K): Promise<RagQueryResult> {
    const { store, embedder } = this.#deps
    const requireSameAccount = accountGuard(ErrorCode.RAGQueryFailed)
    this.#activeQueries++
    try {
      const chunks = await store.listEmbeddedChunks()
      requireSameAccount()
      if (chunks.length === 0) {
        const hasDocuments = store.counts().documentCount > 0
        // Says what they wait for.
        if (hasDocuments) await embedder.ensureModel()
        const reason = hasDocuments ? 'knowledge.error.notReady' : 'knowledge.error.noDocuments'
        throw new VyraError(ErrorCode.RAGQueryFailed, 'No indexed chunks to query').because(reason)
      }
      const results = await findPassages({ question: query, chunks, topK, store, embedder })
      requireSameAccount()
      const { text } = await this.#deps.answerer().generate(query, {
        systemPrompt: buildAnswerSystemPrompt(results),
        isReply: true,
      })
      requireSameAccount()
      return { query, results, answer: text.trim() }
    } finally {
      this.#activeQueries--
    }
  }

  // For the account's sync. Only texts travel: each device embeds them with its own model.

  getStoredChunks(documentId: string): string[] {
    return this.#deps.store.listChunks(documentId).map(({ content }) => content)
  }

  /** Answers whether it changed anything here. */
  applyRemoteDocument(remote: RemoteKnowledgeDocument): boolean {
    const { store } = this.#deps
    const { id, fileName, fileType, addedAt } = remote
    const local = store.getDocument(id)
    const chunks = planRemoteDocument(remote.chunks, local && this.getStoredChunks(id))
    if (!chunks) return false
    const state = { chunkCount: chunks.length, indexed: false, indexedAt: null }
    store.atOnce(() => {
      if (local) store.updateDocument(id, state)
      else store.insertDocument({ id, fileName, filePath: '', fileType, addedAt, ...state })
      store.replaceChunks(id, chunks)
    })
    this.#embedStoredChunks({ id, fileName: local?.fileName ?? fileName }).catch((thrown) =>
      log.warn(`Synced document ${fileName} is stored but not embedded yet:`, thrown),
    )
    return true
  }

  removeRemote(documentId: string): boolean {
    this.#indexRuns.delete(documentId)
    return this.#deps.store.removeDocument(documentId)
  }

  dispose(): void {
    this.removeAllListeners()
  }

  /**
   * Embeds what came while there was no model, and all anew after a better one was installed. Until a document's
   * vectors are new, the earlier ones answer.
   */
  async #catchUp(): Promise<void> {
    const { store, embedder } = this.#deps
    if (this.#isCatchingUp || this.#activeIndexing > 0) return
    this.#isCatchingUp = true
    try {
      const chunks = await store.listEmbeddedChunks()
      const documents = store.listDocuments()
      if (documents.length === 0) return
      const model = await embedder.ensureModel()
      const embedded = Map.groupBy(chunks, ({ documentId }) => documentId)
      for (const { id, indexed, chunkCount } of documents) {
        const done = embedded.get(id) ?? []
        const isWhole = indexed && done.length >= chunkCount && done.every((chunk) => chunk.model === model)
        const attempt = `${model} ${id} ${done.length}`
        if (isWhole || this.#attempts.has(attempt) || this.#indexRuns.has(id)) continue
        this.#attempts.add(attempt)
        // It may have been removed, or belong to the account that was left.
        const document = store.getDocument(id)
        if (document) await this.#embedStoredChunks(document, { isUnasked: true })
      }
    } finally {
      this.#isCatchingUp = false
    }
  }

  #requireDocument(id: string): RagDocument {
    const document = this.#deps.store.getDocument(id)
    if (!document) throw new VyraError(ErrorCode.RAGDocumentNotFound, 'Document not found')
    return document
  }

  async #embedStoredChunks(document: NamedDocument, options: IndexOptions = {}): Promise<void> {
    this.#activeIndexing++
    const run = ++this.#lastRun
    this.#indexRuns.set(document.id, run)
    const scope = currentAccountScope()
    const isCurrent = () => this.#indexRuns.get(document.id) === run && currentAccountScope() === scope
    try {
      if (await this.#indexChunks(document, isCurrent, options)) return
      // Else the page would wait for the end of a document that is gone.
      if (!this.#deps.store.getDocument(document.id)) this.#notifyEnd(document)
      log.info(`RAG indexing superseded: ${document.fileName}`)
    } catch (thrown) {
      if (options.isUnasked) this.#notifyEnd(document)
      else this.#reportIndexFailure(document, thrown)
      throw thrown
    } finally {
      if (this.#indexRuns.get(document.id) === run) this.#indexRuns.delete(document.id)
      this.#activeIndexing--
    }
  }

  /** Answers false when a newer run, a removal or another account has made it pointless. */
  async #indexChunks(
    { id, fileName }: NamedDocument,
    isCurrent: () => boolean,
    { force = false }: IndexOptions,
  ): Promise<boolean> {
    const { store, embedder, notify, yieldMs } = this.#deps
    // Storing a large document has just taken its time.
    await nextTurn()
    if (!isCurrent()) return false
    const chunks = store.listChunks(id)
    const totalChunks = chunks.length
    log.info(`RAG indexing started: ${fileName} (${totalChunks} chunks)`)
    const reportProgress = (currentChunk: number) => {
      const percent = totalChunks && Math.round((currentChunk * 100) / totalChunks)
      notify('rag:indexProgress', { documentId: id, fileName, currentChunk, totalChunks, percent })
    }

    let model: string
    try {
      model = await embedder.ensureModel()
    } catch (thrown) {
      if (!isCurrent()) return false
      // With the vectors of an earlier run it still answers.
      if (!chunks.some((chunk) => chunk.model)) store.updateDocument(id, { indexed: false, indexedAt: null })
      throw thrown
    }
    if (!isCurrent()) return false
    reportProgress(0)
    let successes = 0
    for (const [index, chunk] of chunks.entries()) {
      if (chunk.model === model && !force) {
        successes++
        continue
      }
      try {
        const vector = await embedder.embed({ text: chunk.content, model, kind: 'passage' })
        if (!isCurrent()) return false
        store.setEmbedding(id, chunk, model, vector)
        successes++
      } catch (thrown) {
        log.warn(`RAG embedding failed for chunk ${index}/${totalChunks} of ${fileName}:`, thrown)
        // It keeps the vector of an earlier run.
        if (chunk.model) successes++
      }
      reportProgress(index + 1)
      await pause(yieldMs)
      if (!isCurrent()) return false
    }

    if (successes === 0) {
      store.updateDocument(id, { indexed: false, indexedAt: null })
      const message = `No chunk of ${fileName} could be embedded (${totalChunks} attempted)`
      throw new VyraError(ErrorCode.RAGEmbeddingFailed, message)
    }
    store.updateDocument(id, { indexed: true, indexedAt: Date.now(), chunkCount: totalChunks })
    this.#notifyEnd({ id, fileName })
    log.info(`RAG indexing complete: ${fileName} (${successes}/${totalChunks} chunks embedded)`)
    return true
  }

  #notifyEnd({ id, fileName }: NamedDocument): void {
    this.#deps.notify('rag:indexComplete', { documentId: id, fileName })
  }

  #reportIndexFailure(document: NamedDocument, thrown: unknown): void {
    const code = thrown instanceof VyraError ? thrown.code : ErrorCode.RAGIndexingFailed
    const failure = {
      documentId: document.id,
      fileName: document.fileName,
      code,
      message: causeOf(thrown),
      reason: reasonOf(thrown),
    }
    this.#deps.notify('rag:indexFailed', failure)
    this.#notifyEnd(document)
    this.emit('index-failed', failure)
  }
}

let service: RAGService | undefined

export function getRAGService(): RAGService {
  service ??= new RAGService()
  return service
}

const indexingFailure = (message: string) => new VyraError(ErrorCode.RAGIndexingFailed, message)

function requireReadable(text: string): void {
  if (text.trim().length < MIN_TEXT_LENGTH) {
    throw indexingFailure('No readable text content found in document').because('knowledge.error.tooShort')
  }
}

/** Nothing read for one account may be stored for, or shown to, another. */
function accountGuard(code: number): () => void {
  const scope = currentAccountScope()
  return () => {
    if (currentAccountScope() !== scope) throw new VyraError(code, 'Account changed while the request was running')
  }
}
