import type { ConversationMessage, ConversationSessionInfo } from '../../conversation/conversation.ts'
import { broadcast, request } from '../channel.ts'

export const conversationChannels = {
  ZARED_CONVERSATION: {
    'zaredConversation:startSession': request(),
    'zaredConversation:stopSession': request(),
    'zaredConversation:sendMessage': request<{ text: string }>(),
    'zaredConversation:getState': request<void, ConversationSessionInfo>(),
    'zaredConversation:getHistory': request<void, ConversationMessage[]>(),
    'zaredConversation:clearHistory': request(),
    'zaredConversation:cancelResponse': request(),
    'zaredConversation:finishListening': request(),
    'zaredConversation:getRealtimeToken': request<unknown, unknown>(),
    'zaredConversation:replayMessage': request<unknown, unknown>(),
    'zaredConversation:stateChanged': broadcast<ConversationSessionInfo, 'main'>('main'),
    'zaredConversation:userMessage': broadcast<unknown>('main'),
    'zaredConversation:assistantDelta': broadcast<unknown>('main'),
    'zaredConversation:assistantMessage': broadcast<unknown>('main'),
    'zaredConversation:ttsStarted': broadcast<unknown>('main'),
    'zaredConversation:ttsFinished': broadcast<unknown>('main'),
    'zaredConversation:error': broadcast<unknown>('main'),
    'zaredConversation:audioLevel': broadcast<unknown>('main'),
  },
} as const
