import { broadcast, request } from '../channel.ts'

export const conversationChannels = {
  ZARED_CONVERSATION: {
    'zaredConversation:startSession': request<unknown, unknown>(),
    'zaredConversation:stopSession': request<unknown, unknown>(),
    'zaredConversation:sendMessage': request<unknown, unknown>(),
    'zaredConversation:getState': request<unknown, unknown>(),
    'zaredConversation:getHistory': request<unknown, unknown>(),
    'zaredConversation:clearHistory': request<unknown, unknown>(),
    'zaredConversation:cancelResponse': request<unknown, unknown>(),
    'zaredConversation:finishListening': request<unknown, unknown>(),
    'zaredConversation:getRealtimeToken': request<unknown, unknown>(),
    'zaredConversation:replayMessage': request<unknown, unknown>(),
    'zaredConversation:stateChanged': broadcast<unknown>('main'),
    'zaredConversation:userMessage': broadcast<unknown>('main'),
    'zaredConversation:assistantDelta': broadcast<unknown>('main'),
    'zaredConversation:assistantMessage': broadcast<unknown>('main'),
    'zaredConversation:ttsStarted': broadcast<unknown>('main'),
    'zaredConversation:ttsFinished': broadcast<unknown>('main'),
    'zaredConversation:error': broadcast<unknown>('main'),
    'zaredConversation:audioLevel': broadcast<unknown>('main'),
  },
} as const
