import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'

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
