import type {
  RagDocument,
  RagIndexEnd,
  RagIndexFailure,
  RagIndexProgress,
  RagQueryResult,
  RagStateInfo,
} from '../../knowledge/knowledge-state.ts'
import { bridged, request, toMainWindow, withoutPage } from '../channel.ts'

export const knowledgeChannels = {
  RAG: {
    'rag:addDocument': bridged({ whenOmitted: {} }, request<{ filePath?: string } | undefined, RagDocument>()),
    'rag:removeDocument': request<{ documentId: string }>(),
    'rag:getDocuments': request<void, RagDocument[]>(),
    'rag:query': request<{ query: string; topK?: number }, RagQueryResult>(),
    'rag:getState': withoutPage(request<void, RagStateInfo>()),
    'rag:reindex': bridged({ takesOnly: 'documentId' }, request<{ documentId: string }>()),
    'rag:indexProgress': toMainWindow<RagIndexProgress>(),
    'rag:indexComplete': toMainWindow<RagIndexEnd>(),
    'rag:indexFailed': toMainWindow<RagIndexFailure>(),
  },
} as const
