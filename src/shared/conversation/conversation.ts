import type { SerializedError } from '../errors.ts'

export type ConversationState = 'idle' | 'listening' | 'thinking' | 'speaking'

export interface ConversationMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  timestamp: number
}

export interface ConversationSessionInfo {
  state: ConversationState
  /** Oldest first. */
  messages: ConversationMessage[]
  isActive: boolean
  /** It would listen, but there is nothing to listen with. */
  lacksMicrophone?: boolean
  /** The microphone went away, but what was said before can still be sent. */
  hasHeard?: boolean
}

export interface AssistantDelta {
  /** The id that the finished reply will have. */
  messageId: string
  delta: string
  accumulated: string
}

export interface ConversationFailure extends SerializedError {
  phase: 'stt' | 'llm'
}

/** A message's id, or its text as well for a message that the conversation may not know. */
export type ReplayTarget = string | { messageId?: string; text?: string }

export interface RealtimeToken {
  /** A short-lived credential: never logged, never stored. */
  value: string
  expiresAt: number
  model: string
}
