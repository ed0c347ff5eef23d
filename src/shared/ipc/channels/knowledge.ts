import { broadcast, request } from '../channel.ts'

export const knowledgeChannels = {
  RAG: {
    'rag:addDocument': request<unknown, unknown>(),
    'rag:removeDocument': request<unknown, unknown>(),
    'rag:getDocuments': request<unknown, unknown>(),
    'rag:query': request<unknown, unknown>(),
    'rag:getState': request<unknown, unknown>(),
    'rag:reindex': request<unknown, unknown>(),
    'rag:indexProgress': broadcast<unknown>('main'),
    'rag:indexComplete': broadcast<unknown>('main'),
  },
} as const
