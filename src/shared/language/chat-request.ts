import { cutText } from '../cut-text.ts'
import type { RoleMessage } from './types.ts'

export interface ChatTurn {
  role: 'user' | 'assistant'
  content: string
}

export interface ChatRequest {
  system?: string
  turns: ChatTurn[]
}

interface ChatLimits {
  maxSystemChars: number
  maxMessageChars: number
  maxMessages: number
  /** Of all turns together. */
  maxTotalChars: number
}

/** What the cloud proxy itself enforces, counted in UTF-16 units. */
export const LLM_PROXY_CHAT_LIMITS: Readonly<ChatLimits> = Object.freeze({
  maxSystemChars: 8000,
  maxMessageChars: 8000,
  maxMessages: 40,
  maxTotalChars: 50_000,
})

/** Tells the model, never the user, that a text was cut. */
export const CHAT_TRUNCATION_MARKER = '\n…[truncated]'

export function toChatRequest(messages: readonly RoleMessage[]): ChatRequest {
  const systemParts = messages.filter(({ role, content }) => role === 'system' && content.trim() !== '')
  const turns = messages.filter(
    (message): message is ChatTurn => message.role === 'user' || message.role === 'assistant',
  )
  return {
    ...(systemParts.length > 0 && { system: systemParts.map(({ content }) => content).join('\n\n') }),
    turns: turns.map(({ role, content }) => ({ role, content })),
  }
}

export function toRoleMessages({ system, turns }: ChatRequest): RoleMessage[] {
  return [
    ...(system ? [{ role: 'system', content: system }] : []),
    ...turns.map(({ role, content }) => ({ role, content })),
  ]
}

/** Keeps the beginning of the instructions and the newest turns. */
export function fitChatRequest(request: ChatRequest, limits: ChatLimits): ChatRequest {
  const system = truncate(request.system?.trim() ?? '', limits.maxSystemChars)
  const turns = request.turns
    .map(({ role, content }) => ({ role, content: truncate(content.trim(), limits.maxMessageChars) }))
    .filter(({ content }) => content !== '')

  let first = turns.length
  let total = 0
  while (first > 0 && turns.length - first < limits.maxMessages) {
    total += turns[first - 1]?.content.length ?? 0
    if (total > limits.maxTotalChars) break
    first--
  }
  while (turns[first]?.role === 'assistant') first++
  return { ...(system && { system }), turns: turns.slice(first) }
}

/** A single-turn input is refused, not cut: its result would look complete and cover only the beginning. */
export function singleTurnLimitViolation(
  input: { system?: string; message: string },
  limits: Pick<ChatLimits, 'maxSystemChars' | 'maxMessageChars'> = LLM_PROXY_CHAT_LIMITS,
): 'system' | 'message' | undefined {
  if ((input.system?.trim().length ?? 0) > limits.maxSystemChars) return 'system'
  return input.message.trim().length > limits.maxMessageChars ? 'message' : undefined
}

function truncate(text: string, limit: number): string {
  if (text.length <= limit) return text
  const marker = limit > CHAT_TRUNCATION_MARKER.length ? CHAT_TRUNCATION_MARKER : ''
  const kept = cutText(text, limit - marker.length)
  return marker ? kept.trimEnd() + marker : kept
}
