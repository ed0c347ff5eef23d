import type { RagDocument, RagStateInfo } from '../../knowledge/knowledge-state.ts'
import { broadcast, request } from '../channel.ts'

export const knowledgeChannels = {
  RAG: {
    'rag:addDocument': request<unknown, unknown>(),
    'rag:removeDocument': request<unknown, unknown>(),
    'rag:getDocuments': request<void, RagDocument[]>(),
    'rag:query': request<unknown, unknown>(),
    'rag:getState': request<void, RagStateInfo>(),
    'rag:reindex': request<unknown, unknown>(),
    'rag:indexProgress': broadcast<unknown>('main'),
    'rag:indexComplete': broadcast<unknown>('main'),
  },
} as const
