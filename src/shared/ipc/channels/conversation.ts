import type {
  AssistantDelta,
  ConversationFailure,
  ConversationMessage,
  ConversationSessionInfo,
  RealtimeToken,
  ReplayTarget,
} from '../../conversation/conversation.ts'
import type { Empty } from '../../popups/payloads.ts'
import { bridged, request, toMainWindow, withoutPage } from '../channel.ts'

export const conversationChannels = {
  ZARED_CONVERSATION: {
    'zaredConversation:startSession': request(),
    'zaredConversation:stopSession': request(),
    'zaredConversation:sendMessage': request<{ text: string }>(),
    'zaredConversation:getState': request<void, ConversationSessionInfo>(),
    'zaredConversation:getHistory': withoutPage(request<void, ConversationMessage[]>()),
    'zaredConversation:clearHistory': request(),
    'zaredConversation:cancelResponse': request(),
    'zaredConversation:finishListening': request(),
    'zaredConversation:getRealtimeToken': request<object | undefined, RealtimeToken>(),
    'zaredConversation:replayMessage': request<ReplayTarget | undefined>(),
    'zaredConversation:hasVoice': request<void, boolean>(),
    'zaredConversation:stateChanged': toMainWindow<ConversationSessionInfo>(),
    'zaredConversation:userMessage': toMainWindow<ConversationMessage>(),
    'zaredConversation:assistantDelta': toMainWindow<AssistantDelta>(),
    'zaredConversation:assistantMessage': toMainWindow<{ messageId: string; content: string }>(),
    'zaredConversation:ttsStarted': withoutPage(
      bridged({ as: 'zaredConversation.onTTSStarted' }, toMainWindow<Empty>()),
    ),
    'zaredConversation:ttsFinished': withoutPage(
      bridged({ as: 'zaredConversation.onTTSFinished' }, toMainWindow<Empty>()),
    ),
    'zaredConversation:error': toMainWindow<ConversationFailure>(),
    'zaredConversation:audioLevel': toMainWindow<{ level: number }>(),
  },
} as const
