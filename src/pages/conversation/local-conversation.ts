import type { ConversationMessage, ConversationSessionInfo } from '../../shared/conversation/conversation.ts'
import { desktopApi, follow } from '../desktop-api.ts'
import { Observable } from '../observable.ts'

interface LocalConversationState extends ConversationSessionInfo {
  streamingText: string
  streamingMsgId: string | null
}

const NOTHING_STREAMS = { streamingText: '', streamingMsgId: null }

/** What the main process tells of its conversation, which goes on while its page is closed. */
export class LocalConversation extends Observable<LocalConversationState> {
  constructor() {
    super({ state: 'idle', messages: [], isActive: false, ...NOTHING_STREAMS })
  }

  /** Calls back once the conversation is known, if it can be. */
  connect(onKnown: () => void): () => void {
    const api = desktopApi.zaredConversation
    const take = (info: ConversationSessionInfo) => {
      // A reply that was broken off never says that it ended. What came of it can be read until the next question.
      const isReplying = info.state === 'thinking' || info.state === 'speaking'
      this.publish({ lacksMicrophone: false, hasHeard: false, ...info, ...(!isReplying && { streamingMsgId: null }) })
    }
    const append = (message: ConversationMessage) =>
      this.publish({ messages: [...this.getState().messages, message], ...NOTHING_STREAMS })

    const subscriptions = [
      api.onUserMessage(append),
      api.onAssistantDelta(({ messageId, accumulated }) =>
        this.publish({ streamingMsgId: messageId, streamingText: accumulated }),
      ),
      api.onAssistantMessage(({ messageId, content }) =>
        append({ id: messageId, role: 'assistant', content, timestamp: Date.now() }),
      ),
    ]
    let isFirst = true
    subscriptions.push(
      follow(api.getState(), api.onStateChanged, (info) => {
        take(info)
        if (isFirst) onKnown()
        isFirst = false
      }),
    )
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }

  forgetMessages(): void {
    this.publish({ messages: [], ...NOTHING_STREAMS })
  }
}
