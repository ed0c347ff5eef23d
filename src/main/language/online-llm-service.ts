import { causeOf, ErrorCode, reasonOf, VyraError } from '../../shared/errors.ts'
import type { RoleMessage } from '../../shared/language/types.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { withoutSecrets } from '../system/without-secrets.ts'
import { ModelCalls, resolveMaxTokens, resolveTimeoutMs } from './model-calls.ts'
import { postToOnlineServer } from './online-server.ts'
import { redactPIIMessages, rehydrateText } from './redaction.ts'
import { stripReasoningBlocks } from './thinking-aloud.ts'
import { type ChatStream, type LlmGenerateOptions, LONGEST_ANSWER_TOKENS, type TextCallOptions } from './types.ts'

const FALLBACK_MODEL = 'vyra-gpt4o-mini'
const TEMPERATURE = 0.7
const MAX_TOKENS = 2048
const TIMEOUT_MS = 120_000

/** Talks to a server that the user runs; personal data is replaced before a text leaves the machine. */
class OnlineLLMService {
  readonly #calls = new ModelCalls()
  #disposed = false

  isAvailable(): boolean {
    return Boolean(configGet('authToken'))
  }

  async generate(text: string, options: LlmGenerateOptions = {}): Promise<{ text: string }> {
    const system = { role: 'system', content: options.systemPrompt ?? '' }
    const { messages, tokens } = redactPIIMessages([system, { role: 'user', content: text }])
    const [instruction, question] = messages.map(({ content }) => content)
    const body = {
      prompt: question,
      systemPrompt: instruction,
      model: configGet('llmModelId') || FALLBACK_MODEL,
      temperature: options.temperature ?? TEMPERATURE,
      maxTokens: resolveMaxTokens(options.maxTokens, MAX_TOKENS, LONGEST_ANSWER_TOKENS),
    }
    return {
      text: rehydrateText(stripReasoningBlocks(await this.#request('/api/llm/generate', body, options)), tokens),
    }
  }

  /** The server answers in one piece. */
  async *chatStream(messages: RoleMessage[], options: LlmGenerateOptions = {}): ChatStream {
    const redacted = redactPIIMessages(messages)
    const body = {
      messages: redacted.messages.map(({ role, content }) => ({ role, content })),
      model: options.model || configGet('llmModelId') || FALLBACK_MODEL,
      temperature: options.temperature ?? TEMPERATURE,
    }
    const reply = rehydrateText(
      stripReasoningBlocks(await this.#request('/api/llm/chat', body, options)),
      redacted.tokens,
    )
    yield reply
    return reply
  }

  cancelGeneration(): void {
    this.#calls.cancelAll()
  }

  dispose(): void {
    this.#disposed = true
    this.cancelGeneration()
  }

  #requireToken(): string {
    if (this.#disposed) throw new VyraError(ErrorCode.LLMProcessingFailed, 'OnlineLLMService disposed')
    const token = configGet('authToken')
    if (token) return token
    throw new VyraError(
      ErrorCode.LLMServerUnreachable,
      '온라인 모드를 이용하기 위해서는 로그인이 꼭 필요합니다.',
    ).because('error.signIn')
  }

  async #request(endpoint: string, body: object, options: TextCallOptions): Promise<string> {
    const token = this.#requireToken()
    const timeoutMs = resolveTimeoutMs(options.timeoutMs, TIMEOUT_MS)
    const call = this.#calls.begin(options.signal, timeoutMs)
    try {
      const headers = { Authorization: `Bearer ${token}` }
      const response = await postToOnlineServer(endpoint, body, { signal: call.signal, headers })
      if (!response.ok) {
        response.body?.cancel().catch(() => {})
        throw refusal(response.status, token)
      }
      const text = ((await response.json()) as { text?: unknown } | null)?.text
      if (typeof text === 'string' && text.trim()) return text
      throw new VyraError(ErrorCode.LLMProcessingFailed, 'Online LLM returned empty text')
    } catch (thrown) {
      if (thrown instanceof VyraError) throw thrown
      if (call.abortCause === 'timeout') {
        throw new VyraError(ErrorCode.LLMProcessingTimeout, 'Online LLM request timed out')
      }
      if (call.signal.aborted) throw new VyraError(ErrorCode.LLMProcessingCancelled, 'Online LLM request cancelled')
      // The HTTP client quotes a header that it refuses.
      const cause = withoutSecrets(causeOf(thrown), [token])
      throw new VyraError(ErrorCode.LLMProcessingFailed, `온라인 API 서버 연결 실패: ${cause}`).because(
        reasonOf(thrown)?.key ?? 'error.offline',
      )
    } finally {
      call.close()
    }
  }
}

let service: OnlineLLMService | undefined

export function getOnlineLLMService(): OnlineLLMService {
  service ??= new OnlineLLMService()
  return service
}

function refusal(status: number, token: string): VyraError {
  if (status !== 401) {
    return new VyraError(ErrorCode.LLMProcessingFailed, `API Server responded with status ${status}`).because(
      'error.serverFailed',
    )
  }
  // A late answer to an old token must not undo a newer sign-in.
  if (configGet('authToken') === token) configSet('authToken', null)
  return new VyraError(ErrorCode.LLMServerUnreachable, '인증 토큰이 만료되었습니다. 다시 로그인해주세요.').because(
    'error.signIn',
  )
}
