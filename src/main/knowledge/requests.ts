import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { loggedBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'
import { askForDocument } from './document-dialog.ts'
import { getRAGService } from './rag-service.ts'

const logged = loggedBy(getLogger('rag-handlers'))
const orFailWith = (code: number) => ({ code, keepsCode: true })

export function registerRAGHandlers(): void {
  handle(
    'rag:addDocument',
    async (order) => {
      const path = order?.filePath || (await askForDocument())
      return logged('RAG add document failed:', () => getRAGService().addDocument(path))
    },
    { ...orFailWith(ErrorCode.RAGIndexingFailed), keepsDetails: true },
  )
  handle(
    'rag:removeDocument',
    ({ documentId }) => getRAGService().removeDocument(documentId),
    orFailWith(ErrorCode.RAGDocumentNotFound),
  )
  handle('rag:getDocuments', () => getRAGService().getDocuments())
  handle(
    'rag:query',
    ({ query, topK }) => logged('RAG query failed:', () => getRAGService().query(query, topK)),
    orFailWith(ErrorCode.RAGQueryFailed),
  )
  handle('rag:getState', () => getRAGService().getStateInfo())
  handle('rag:reindex', ({ documentId }) => getRAGService().reindex(documentId), {
    ...orFailWith(ErrorCode.RAGIndexingFailed),
    keepsDetails: true,
  })
}
