import type { SerializedError } from '../errors.ts'
export interface MeetingChatTurn {
  role: 'user' | 'assistant'
  content: string
}

export interface MeetingChatDelta {
  sessionId: string
  token: string
}

export interface MeetingChatAnswer {
  sessionId: string
  role: 'assistant'
  content: string
  timestamp: number
}

export interface MeetingChatFailure extends SerializedError {
  sessionId: string
}
