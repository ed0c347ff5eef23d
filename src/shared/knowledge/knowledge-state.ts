export interface RagStateInfo {
  state: 'idle' | 'indexing' | 'querying'
  documentCount: number
  totalChunks: number
}

export interface RagDocument {
  id: string
  fileName: string
  filePath: string
  fileType: string
  chunkCount: number
  indexed: boolean
  indexedAt: number | null
  addedAt: number
}
