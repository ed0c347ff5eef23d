import type { Reason } from '../errors.ts'

export const KNOWLEDGE_FILE_TYPES = ['txt', 'md', 'pdf', 'docx'] as const
export type KnowledgeFileType = (typeof KNOWLEDGE_FILE_TYPES)[number]

/** A document of so many passages was longer than what is kept of it. */
export const MOST_CHUNKS = 1111

/** The models that make passages comparable, the best first. Who has none is offered the first. */
export const EMBEDDING_MODELS = ['embeddinggemma', 'nomic-embed-text'] as const

/** What it takes to download the first. */
export const EMBEDDING_MODEL_MEGABYTES = 622

export interface RagStateInfo {
  state: 'idle' | 'indexing' | 'querying'
  documentCount: number
  totalChunks: number
}

export interface RagDocument {
  id: string
  fileName: string
  /** Empty for a document that came from another device. */
  filePath: string
  fileType: KnowledgeFileType
  chunkCount: number
  indexed: boolean
  indexedAt: number | null
  addedAt: number
}

export interface RagSearchResult {
  documentId: string
  fileName: string
  content: string
  /** From -1 to 1; 0 also where only its words were found. */
  similarity: number
}

export interface RagQueryResult {
  query: string
  /** The passages that the model was given, best first. Whether they hold an answer is for it to say. */
  results: RagSearchResult[]
  answer: string
}

/** The end of an indexing run; whether it succeeded stands in the document's `indexed`. */
export interface RagIndexEnd {
  documentId: string
  fileName: string
}

export interface RagIndexProgress extends RagIndexEnd {
  currentChunk: number
  totalChunks: number
  percent: number
}

export interface RagIndexFailure extends RagIndexEnd {
  code: number
  message: string
  reason?: Reason
}
