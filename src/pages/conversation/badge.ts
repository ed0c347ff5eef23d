import type { ConversationState } from '../../shared/conversation/conversation.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

interface ConversationBadge {
  label: TextKey
  tone: 'accent' | 'default'
  pulse: boolean
}

/** None for a conversation that doesn't run. */
export function conversationBadge(
  isConnecting: boolean,
  isActive: boolean,
  state: ConversationState,
): ConversationBadge | null {
  if (isConnecting) return { label: 'conversation.realtime.connecting', tone: 'default', pulse: true }
  if (!isActive) return null
  return {
    label: `conversation.${state}`,
    tone: state === 'listening' ? 'accent' : 'default',
    pulse: state !== 'idle',
  }
}
