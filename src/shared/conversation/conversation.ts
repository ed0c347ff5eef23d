export interface ConversationMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  timestamp: number
}

export interface ConversationSessionInfo {
  state: 'idle' | 'listening' | 'thinking' | 'speaking'
  messages: ConversationMessage[]
  isActive: boolean
}
