import type { Failure } from '../../../shared/errors.ts'
import type { MeetingChatTurn } from '../../../shared/meetings/chat.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { Observable } from '../../observable.ts'

interface MeetingChatMessage extends MeetingChatTurn {
  /** The place in the conversation for what is remembered, without a time, from an earlier visit. */
  timestamp: number
}

interface ChatState {
  messages: readonly MeetingChatMessage[]
  waiting: boolean
  /** The answer as far as it has come, reasoning included. */
  streamed: string
  error: Failure | null
}

/** The questions about one meeting and their answers. */
export class MeetingChatModel extends Observable<ChatState> {
  readonly #sessionId: string
  #question = 0
  /** Pieces of a cancelled answer were sent before the main process heard of it. */
  #cancelling = 0

  constructor(sessionId: string) {
    super({ messages: [], waiting: false, streamed: '', error: null })
    this.#sessionId = sessionId
  }

  connect(): () => void {
    const { meetingChat } = desktopApi
    const sessionId = this.#sessionId
    let isGone = false
    void answerOf(meetingChat.getHistory({ sessionId })).then((answer) => {
      if (isGone || !answer.success) return
      this.publish({ messages: withRestoredHistory(this.getState().messages, answer.data) })
    })
    const own =
      <Event>(take: (event: Event) => void) =>
      (event: Event) => {
        if (isForSession(event, sessionId) && this.#cancelling === 0) take(event)
      }
    const subscriptions = [
      meetingChat.onDelta(
        own(({ token }) => this.publish({ waiting: true, streamed: this.getState().streamed + token })),
      ),
      meetingChat.onMessage(
        own(({ role, content, timestamp }) => {
          const messages = [...this.getState().messages, { role, content, timestamp }]
          this.publish({ messages, waiting: false, streamed: '' })
        }),
      ),
      meetingChat.onError(own((error) => this.#fail(error))),
    ]
    return () => {
      isGone = true
      this.#question += 1
      void this.#cancel()
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }

  /** Answers whether the question went out. */
  ask(text: string): boolean {
    const message = text.trim()
    const { waiting, messages } = this.getState()
    if (!message || waiting) return false
    this.#question += 1
    const question = this.#question
    const asked = { role: 'user' as const, content: message, timestamp: Date.now() }
    this.publish({ waiting: true, error: null, messages: [...messages, asked] })
    void answerOf(desktopApi.meetingChat.send({ sessionId: this.#sessionId, message })).then((answer) => {
      if (!answer.success && question === this.#question && this.getState().waiting) this.#fail(answer.error)
    })
    return true
  }

  clear(): void {
    this.#question += 1
    this.publish({ messages: [], streamed: '', waiting: false })
    void this.#cancel()
    void answerOf(desktopApi.meetingChat.clear({ sessionId: this.#sessionId }))
  }

  clearError(): void {
    this.publish({ error: null })
  }

  #fail(error: Failure): void {
    this.publish({ waiting: false, streamed: '', error })
  }

  async #cancel(): Promise<void> {
    this.#cancelling += 1
    await answerOf(desktopApi.meetingChat.cancel({ sessionId: this.#sessionId }))
    this.#cancelling -= 1
  }
}

/** Drops what the model thought aloud, also a thought that is still going on. */
export function stripThinkTags(text: string): string {
  return text
    .replace(/<think>[\s\S]*?<\/think>/gi, '')
    .replace(/<think>[\s\S]*$/i, '')
    .trim()
}

function isForSession(event: unknown, sessionId: string): boolean {
  const of = (event as { sessionId?: unknown }).sessionId
  return typeof of !== 'string' || of === sessionId
}

function toPanelMessages(history: readonly MeetingChatTurn[]): MeetingChatMessage[] {
  return history.map(({ role, content }, index) => ({ role, content, timestamp: index + 1 }))
}

function withRestoredHistory(
  current: readonly MeetingChatMessage[],
  history: readonly MeetingChatTurn[],
): MeetingChatMessage[] {
  return [...toPanelMessages(history), ...current]
}
