import type { ConversationMessage, ConversationSessionInfo } from '../../conversation/conversation.ts'
import { bridged, request, toMainWindow } from '../channel.ts'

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
    'zaredConversation:stateChanged': toMainWindow<ConversationSessionInfo>(),
    'zaredConversation:userMessage': toMainWindow<unknown>(),
    'zaredConversation:assistantDelta': toMainWindow<unknown>(),
    'zaredConversation:assistantMessage': toMainWindow<unknown>(),
    'zaredConversation:ttsStarted': bridged({ as: 'zaredConversation.onTTSStarted' }, toMainWindow<unknown>()),
    'zaredConversation:ttsFinished': bridged({ as: 'zaredConversation.onTTSFinished' }, toMainWindow<unknown>()),
    'zaredConversation:error': toMainWindow<unknown>(),
    'zaredConversation:audioLevel': toMainWindow<unknown>(),
  },
} as const
