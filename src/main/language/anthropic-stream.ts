import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { type ByteReader, readLines } from './byte-lines.ts'
import { CUT_OFF } from './types.ts'

/** The reply ended before its end, or the provider reported an error in the middle of it. */
export class AnthropicStreamError extends Error {
  readonly kind: 'provider_error' | 'incomplete'
  readonly providerErrorType?: string

  constructor(kind: 'provider_error' | 'incomplete', message: string, providerErrorType?: string) {
    super(message)
    this.name = 'AnthropicStreamError'
    this.kind = kind
    this.providerErrorType = providerErrorType
  }
}

interface StreamEvent {
  type?: string
  error?: { type?: string; message?: string }
  delta?: { type?: string; text?: string; stop_reason?: string }
}

type Interpretation = { kind: 'skip' } | { kind: 'end' } | { kind: 'piece'; text: string }

const SKIP: Interpretation = { kind: 'skip' }
const END: Interpretation = { kind: 'end' }

/** The text pieces of an event stream. The caller ends the reader. */
export async function* parseAnthropicSSE(reader: ByteReader): AsyncGenerator<string, void, void> {
  for await (const line of readLines(reader)) {
    const interpreted = interpretLine(line)
    if (interpreted.kind === 'end') return
    if (interpreted.kind === 'piece') yield interpreted.text
  }
  throw new AnthropicStreamError('incomplete', 'Anthropic stream ended before message_stop')
}

function interpretLine(line: string): Interpretation {
  const trimmed = line.trim()
  if (!trimmed.startsWith('data:')) return SKIP
  const payload = trimmed.slice('data:'.length).trimStart()
  if (payload === '[DONE]') return END

  const event = parseJsonOrNull(payload) as StreamEvent | null
  if (event?.type === 'message_stop') return END
  if (event?.type === 'error') {
    const type = event.error?.type ?? 'unknown_error'
    const message = event.error?.message ?? 'Provider stream error'
    throw new AnthropicStreamError('provider_error', `${type}: ${message}`, type)
  }
  if (event?.type === 'message_delta' && event.delta?.stop_reason === 'max_tokens')
    return { kind: 'piece', text: CUT_OFF }
  const delta = event?.type === 'content_block_delta' ? event.delta : undefined
  return delta?.type === 'text_delta' && delta.text ? { kind: 'piece', text: delta.text } : SKIP
}
