import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import {
  type ChatTurn,
  fitChatRequest,
  LLM_PROXY_CHAT_LIMITS,
  singleTurnLimitViolation,
  toChatRequest,
} from '../../shared/language/chat-request.ts'
import type { RoleMessage } from '../../shared/language/types.ts'
import { type CloudSyncCredentials, cloudSyncCredentials, reasonOfCloudFailure } from '../data/cloud-access.ts'
import { getLogger } from '../system/logger.ts'
import { AnthropicStreamError, parseAnthropicSSE } from './anthropic-stream.ts'
import type { ByteReader } from './byte-lines.ts'
import { type ModelCall, ModelCalls, resolveMaxTokens, resolveTimeoutMs } from './model-calls.ts'
import { type ChatStream, type LlmGenerateOptions, LONGEST_ANSWER_TOKENS } from './types.ts'

const log = getLogger('PremiumLLMService')

const DEFAULT_CHAT_MAX_TOKENS = 2048
const DEFAULT_CHAT_TIMEOUT_MS = 120_000

interface ProxyRequest {
  messages: ChatTurn[]
  system?: string
  max_tokens: number
  stream: boolean
  model?: string
}

interface ProxyReply {
  content: { type?: string; text?: string }[] | null
  stop_reason?: string
}

/** Hosted models behind the cloud backend's function, for whoever is signed in to the cloud account. */
export class PremiumLLMService {
  readonly #credentials: CloudSyncCredentials
  readonly #calls = new ModelCalls()
  #disposed = false

  constructor(credentials: CloudSyncCredentials = cloudSyncCredentials) {
    this.#credentials = credentials
  }

  isAvailable(): boolean {
    return this.#credentials.hasCredentials()
  }

  async generate(text: string, options: LlmGenerateOptions = {}): Promise<{ text: string; isCut?: boolean }> {
    this.#requireSignIn()
    const { systemPrompt: system, signal } = options
    assertSingleTurnWithinProxyLimits(system, text)
    const request: ProxyRequest = {
      messages: [{ role: 'user', content: text }],
      ...(system && { system }),
      max_tokens: resolveMaxTokens(options.maxTokens, DEFAULT_CHAT_MAX_TOKENS, LONGEST_ANSWER_TOKENS),
      stream: false,
    }
    const call = this.#calls.begin(signal, resolveTimeoutMs(options.timeoutMs, DEFAULT_CHAT_TIMEOUT_MS))
    try {
      call.signal.throwIfAborted()
      const reply = await this.#invokeProxy(request, call.signal)
      const answer = firstText(reply).trim()
      if (!answer) throw new VyraError(ErrorCode.LLMProcessingFailed, 'Premium LLM returned empty content')
      return { text: answer, ...(reply.stop_reason === 'max_tokens' && { isCut: true }) }
    } catch (thrown) {
      throw toChatError(thrown, call)
    } finally {
      call.close()
    }
  }

  async *chatStream(messages: RoleMessage[], options: LlmGenerateOptions = {}): ChatStream {
    this.#requireSignIn()
    const { system, turns } = fitChatRequest(toChatRequest(messages), LLM_PROXY_CHAT_LIMITS)
    if (turns.length === 0) {
      throw new VyraError(ErrorCode.LLMProcessingFailed, 'Premium chat requires a user message')
    }
    const request: ProxyRequest = {
      messages: turns,
      max_tokens: resolveMaxTokens(options.maxTokens, DEFAULT_CHAT_MAX_TOKENS, LONGEST_ANSWER_TOKENS),
      stream: true,
      ...(system && { system }),
      ...(options.model && { model: options.model }),
    }
    const call = this.#calls.begin(options.signal, resolveTimeoutMs(options.timeoutMs, DEFAULT_CHAT_TIMEOUT_MS))
    let reply = ''
    let isComplete = false
    try {
      for await (const piece of this.#streamProxy(request, call)) {
        // Pieces that had arrived before the cancellation must not go on being handed out.
        call.signal.throwIfAborted()
        call.heard()
        reply += piece
        yield piece
      }
      if (reply.trim() === '') {
        throw new VyraError(ErrorCode.LLMProcessingFailed, 'Premium LLM returned empty content')
      }
      isComplete = true
      return reply
    } catch (thrown) {
      throw toChatError(thrown, call)
    } finally {
      if (!isComplete) call.abort('cancelled')
      call.close()
    }
  }

  cancelGeneration(): void {
    if (this.#calls.cancelAll()) log.info('Premium LLM generation cancelled')
  }

  dispose(): void {
    this.#disposed = true
    this.cancelGeneration()
    log.info('PremiumLLMService disposed')
  }

  #requireSignIn(): void {
    if (this.#disposed) throw new VyraError(ErrorCode.LLMProcessingFailed, 'PremiumLLMService disposed')
    if (!this.isAvailable()) {
      throw new VyraError(ErrorCode.LLMServerUnreachable, 'Premium LLM 사용 전 로그인 필요').because('error.signIn')
    }
  }

  async *#streamProxy(request: ProxyRequest, call: ModelCall): AsyncGenerator<string, void, void> {
    const { stream, error } = await this.#credentials.invokeStream('llm-proxy', request, call.signal)
    if (!stream) {
      call.signal.throwIfAborted()
      const message = error?.message || 'Stream unavailable'
      log.error(`SSE stream failed: ${message}`)
      // An answer with a status would be the same again; only a failed transfer is worth another try.
      if (/^\d{3}:/.test(message)) throw classifyProxyError(message)
      log.info('Falling back to non-streaming Premium LLM')
      const text = firstText(await this.#invokeProxy({ ...request, stream: false }, call.signal))
      if (text.trim()) yield text
      return
    }
    const reader = stream.getReader() as ByteReader
    try {
      yield* parseAnthropicSSE(reader)
    } finally {
      reader.cancel().catch(() => {})
    }
  }

  async #invokeProxy(request: ProxyRequest, signal: AbortSignal): Promise<ProxyReply> {
    const { data, error } = await this.#credentials.invoke('llm-proxy', request, { signal })
    if (error) {
      const message = error.message || 'Edge Function error'
      if (!signal.aborted) log.error(`llm-proxy error: ${message}`)
      throw classifyProxyError(message)
    }
    if (typeof data === 'object' && data !== null && 'content' in data) return data as ProxyReply
    log.warn('llm-proxy returned unexpected shape — falling back')
    throw new VyraError(ErrorCode.LLMProcessingFailed, 'llm-proxy returned invalid response')
  }
}

let service: PremiumLLMService | undefined

export function getPremiumLLMService(): PremiumLLMService {
  service ??= new PremiumLLMService()
  return service
}

function assertSingleTurnWithinProxyLimits(system: string | undefined, message: string): void {
  const field = singleTurnLimitViolation({ system, message })
  if (!field) return
  const max = field === 'system' ? LLM_PROXY_CHAT_LIMITS.maxSystemChars : LLM_PROXY_CHAT_LIMITS.maxMessageChars
  const problem = `Premium LLM ${field} is too long (max ${max} characters)`
  throw new VyraError(ErrorCode.LLMPromptTooLong, problem, { field, max })
}

function firstText(reply: ProxyReply): string {
  const block = Array.isArray(reply.content) ? reply.content[0] : undefined
  return block?.type === 'text' && typeof block.text === 'string' ? block.text : ''
}

function classifyProxyError(message: string): VyraError {
  return proxyError(message).because(reasonOfCloudFailure(message))
}

function proxyError(message: string): VyraError {
  if (/401|Unauthorized|auth/.test(message)) {
    return new VyraError(ErrorCode.LLMServerUnreachable, `인증 실패: ${message}`)
  }
  if (message.includes('429'))
    return new VyraError(ErrorCode.LLMProcessingFailed, `프록시가 요청을 거부했습니다: ${message}`)
  if (/model_not_allowed|403/.test(message)) {
    return new VyraError(ErrorCode.LLMInvalidAction, `모델 권한 없음: ${message}`)
  }
  return new VyraError(ErrorCode.LLMProcessingFailed, `llm-proxy: ${message}`)
}

/** A stopped or late call is reported as that, whatever failure the stop itself caused. */
function toChatError(thrown: unknown, call: ModelCall): VyraError {
  if (call.abortCause === 'timeout') {
    return new VyraError(ErrorCode.LLMProcessingTimeout, 'Premium LLM generation timed out')
  }
  if (call.signal.aborted) {
    return new VyraError(ErrorCode.LLMProcessingCancelled, 'Premium LLM generation cancelled')
  }
  if (thrown instanceof VyraError) return thrown
  if (thrown instanceof AnthropicStreamError) {
    log.warn(`Premium SSE stream failed (${thrown.kind}): ${thrown.message}`)
    return new VyraError(ErrorCode.LLMProcessingFailed, `Premium LLM stream failed: ${thrown.message}`)
  }
  return errorFrom(thrown, ErrorCode.LLMProcessingFailed, 'Premium LLM failed')
}
