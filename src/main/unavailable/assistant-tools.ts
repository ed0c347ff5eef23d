import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from './refuse.ts'

/** Screen OCR isn't part of this version; its disposer has nothing to undo. */
export function initScreenOcr(): () => void {
  return () => {}
}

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

export function registerZaredConversationHandlers(): void {
  handle('zaredConversation:getState', () => ({ state: 'idle' as const, messages: [], isActive: false }))
  handle('zaredConversation:getHistory', () => [])
  handle('zaredConversation:clearHistory', () => undefined)
  handle('zaredConversation:cancelResponse', () => undefined)
  handle('zaredConversation:stopSession', () => undefined)
  refuse(ErrorCode.ConversationNoActiveSession, 'The voice conversation is not available in this version', [
    'zaredConversation:startSession',
    'zaredConversation:sendMessage',
    'zaredConversation:finishListening',
    'zaredConversation:getRealtimeToken',
    'zaredConversation:replayMessage',
  ])
}
