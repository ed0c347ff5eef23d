import type { ConversationMessage, ConversationState } from '../../shared/conversation/conversation.ts'
import type { Failure } from '../../shared/errors.ts'
import type { RealtimeServerEvent } from './realtime-events.ts'

export interface RealtimeConversationModel {
  conversationState: ConversationState
  messages: readonly ConversationMessage[]
  streamingText: string
  streamingMsgId: string | null
  error: Failure | null
  /** The reply so far, and the id that it will have. */
  assistantBuffer: string
  assistantMsgId: string | null
}

export const INITIAL_REALTIME_MODEL: RealtimeConversationModel = {
  conversationState: 'idle',
  messages: [],
  streamingText: '',
  streamingMsgId: null,
  error: null,
  assistantBuffer: '',
  assistantMsgId: null,
}

export interface RealtimeModelContext {
  nextId(prefix: 'user' | 'assistant'): string
  now(): number
}

let lastId = 0

export const defaultRealtimeModelContext: RealtimeModelContext = {
  nextId: (prefix) => `rt-${prefix}-${Date.now()}-${++lastId}`,
  now: Date.now,
}

/** Answers the same model for what changes nothing. */
export function reduceRealtimeServerEvent(
  model: RealtimeConversationModel,
  event: RealtimeServerEvent,
  context: RealtimeModelContext,
): RealtimeConversationModel {
  switch (event.type) {
    case 'response.created': {
      const assistantMsgId = context.nextId('assistant')
      return { ...model, assistantBuffer: '', assistantMsgId, conversationState: 'thinking' }
    }
    case 'response.output_audio_transcript.delta':
    case 'response.audio_transcript.delta':
    case 'response.output_text.delta':
    case 'response.text.delta': {
      if (typeof event.delta !== 'string' || !event.delta) return model
      const text = model.assistantBuffer + event.delta
      return {
        ...model,
        assistantBuffer: text,
        streamingText: text,
        streamingMsgId: model.assistantMsgId,
        conversationState: 'speaking',
      }
    }
    case 'conversation.item.input_audio_transcription.completed': {
      const said = typeof event.transcript === 'string' ? event.transcript.trim() : ''
      return said ? appendUserMessage(model, said, context) : model
    }
    case 'response.done':
      return { ...flushAssistantMessage(model, context), conversationState: 'listening' }
    case 'error': {
      const message = event.error?.message
      const words = typeof message === 'string' && message ? message : 'Realtime error'
      return { ...model, error: { code: null, message: words, reason: { key: 'error.serverFailed' } } }
    }
    default:
      return model
  }
}

export function appendUserMessage(
  model: RealtimeConversationModel,
  content: string,
  context: RealtimeModelContext,
): RealtimeConversationModel {
  const message = { id: context.nextId('user'), role: 'user', content, timestamp: context.now() } as const
  return { ...model, messages: [...model.messages, message] }
}

/** The reply so far becomes a message, also when it was cut off. */
export function flushAssistantMessage(
  model: RealtimeConversationModel,
  context: RealtimeModelContext,
): RealtimeConversationModel {
  const content = model.assistantBuffer.trim()
  const id = model.assistantMsgId
  const messages =
    content && id
      ? [...model.messages, { id, role: 'assistant', content, timestamp: context.now() } as const]
      : model.messages
  return {
    ...model,
    messages,
    assistantBuffer: '',
    assistantMsgId: null,
    streamingText: '',
    streamingMsgId: null,
  }
}
