import type { ConversationMessage } from '../../shared/conversation/conversation.ts'

const MAX_HISTORY_TURNS = 10

/** Keeps the last turns, each from what the user said on. */
export function trimHistory(messages: ConversationMessage[]): ConversationMessage[] {
  const turns = messages.flatMap(({ role }, index) => (role === 'user' ? [index] : []))
  return turns.length < MAX_HISTORY_TURNS ? messages : messages.slice(turns.at(-MAX_HISTORY_TURNS))
}
