import { SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { LOCAL_LLM_KEEP_ALIVE } from '../language/model-residency.ts'
import type { SuggestionModelRequest } from './model-request.ts'

const MOST_RAW_CHARS = 1200
/** The first sentence or line is complete, and the next one has begun. */
const FIRST_SENTENCE_DONE = /\S[\s\S]*?(?:[.!?。！？…]["'”’)\]]*\s+\S|\n\s*\S)/

interface StreamOptions {
  request: SuggestionModelRequest
  model: string
  temperature: number
  signal: AbortSignal
  /** Told the whole answer so far. */
  onPiece(raw: string): void
}

/** Reads an answer no further than a suggestion reaches. */
export async function streamSuggestion(options: StreamOptions): Promise<string> {
  const { request, model, temperature, signal, onPiece } = options
  const pieces = getLocalLLMService().streamGenerate(request.prompt, {
    model,
    ...(request.systemPrompt !== undefined && { systemPrompt: request.systemPrompt }),
    raw: request.raw,
    stop: request.stop,
    temperature,
    maxTokens: SUGGESTION_DEFAULTS.maxOutputTokens,
    signal,
    keepAlive: LOCAL_LLM_KEEP_ALIVE,
  })
  let raw = ''
  for await (const piece of pieces) {
    if (signal.aborted) break
    raw += piece
    onPiece(raw)
    if (raw.length >= MOST_RAW_CHARS || (request.raw && FIRST_SENTENCE_DONE.test(raw))) break
  }
  return raw
}

/** Ends the wait with the signal, also when the work doesn't look at it. */
export async function untilAborted<Answer>(work: Promise<Answer>, signal: AbortSignal): Promise<Answer> {
  signal.throwIfAborted()
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const end = () => reject(signal.reason)
  signal.addEventListener('abort', end, { once: true })
  try {
    return await Promise.race([work, aborted])
  } finally {
    signal.removeEventListener('abort', end)
  }
}
