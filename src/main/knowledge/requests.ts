import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'

export function registerRAGHandlers(): void {
  handle('rag:getDocuments', () => [])
  handle('rag:getState', () => ({ state: 'idle' as const, documentCount: 0, totalChunks: 0 }))
  refuse(ErrorCode.RAGIndexingFailed, 'The knowledge base is not available in this version', [
    'rag:addDocument',
    'rag:removeDocument',
    'rag:query',
    'rag:reindex',
  ])
}
