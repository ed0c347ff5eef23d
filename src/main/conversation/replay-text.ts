import type { ConversationMessage, ReplayTarget } from '../../shared/conversation/conversation.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'

/** What a request to hear a message again means; a message of another conversation brings its own text. */
export function textToReplay(messages: readonly ConversationMessage[], target?: ReplayTarget | null): string {
  const text = findText(messages, target)?.trim()
  if (!text) throw failure('No conversation message to replay')
  return text
}

function findText(messages: readonly ConversationMessage[], target?: ReplayTarget | null): string | undefined {
  if (typeof target === 'string') {
    return contentOf(messages, target) ?? (messages.length === 0 && target.trim() ? target : notFound(target))
  }
  if (typeof target !== 'object' || target === null) {
    return messages.findLast(({ role }) => role === 'assistant')?.content
  }
  const text = typeof target.text === 'string' ? target.text : undefined
  if (!target.messageId) return text
  return contentOf(messages, target.messageId) ?? (text?.trim() ? text : notFound(target.messageId))
}

function contentOf(messages: readonly ConversationMessage[], wanted: string): string | undefined {
  return messages.find(({ id }) => id === wanted)?.content
}

function notFound(name: string): never {
  throw failure(`Conversation message not found: ${name}`)
}

function failure(message: string): VyraError {
  return new VyraError(ErrorCode.ConversationLLMFailed, message)
}
