import type { RagDocument, RagStateInfo } from '../../knowledge/knowledge-state.ts'
import { bridged, request, toMainWindow } from '../channel.ts'

export const knowledgeChannels = {
  RAG: {
    'rag:addDocument': bridged({ whenOmitted: {} }, request<unknown, unknown>()),
    'rag:removeDocument': request<unknown, unknown>(),
    'rag:getDocuments': request<void, RagDocument[]>(),
    'rag:query': request<unknown, unknown>(),
    'rag:getState': request<void, RagStateInfo>(),
    'rag:reindex': bridged({ takesOnly: 'documentId' }, request<{ documentId: string }, unknown>()),
    'rag:indexProgress': toMainWindow<unknown>(),
    'rag:indexComplete': toMainWindow<unknown>(),
  },
} as const
