import { requestedText } from '../../shared/dictation/polished-text.ts'
import { causeOf, ErrorCode, type Reason, reasonOf, VyraError } from '../../shared/errors.ts'
import type { LlmAction, RoleMessage } from '../../shared/language/types.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getLocalLLMService } from './local-llm-service.ts'
import { isPolishingAction, resolveSystemPrompt } from './prompts.ts'
import type { ChatStream, LlmGenerateOptions, LlmGenerateResult, TextCallOptions, TextProcessor } from './types.ts'

const log = getLogger('LlmGateway')

interface LlmCallHooks extends TextCallOptions {
  /** Told why a call that should have gone to the cloud is served locally. */
  onFallback?: (message: string, reason?: Reason) => void
}

interface ChatStreamHandle {
  generator: ChatStream
  backend: 'premium' | 'local'
}

interface ChatStreamOptions {
  signal?: AbortSignal
  /** Applies to the local server only. */
  local?: LlmGenerateOptions
}

interface LlmGatewayDependencies {
  getBackend(): string
  loadPremium(): Promise<TextProcessor>
  getLocal(): TextProcessor
  peekPremium?(): TextProcessor | undefined
}

/** The one entry to language models: chooses the cloud or the local server for each call. */
export class RoutedLlmGateway {
  readonly #dependencies: LlmGatewayDependencies
  #premium: TextProcessor | undefined

  constructor(dependencies: LlmGatewayDependencies) {
    this.#dependencies = dependencies
  }

  async processText(
    text: string,
    action: LlmAction,
    targetLanguage?: string,
    customPrompt?: string,
    hooks?: LlmCallHooks,
  ): Promise<string> {
    const options = callOptions(hooks)
    const run = (processor: TextProcessor) =>
      options
        ? processor.processText(text, action, targetLanguage, customPrompt, options)
        : processor.processText(text, action, targetLanguage, customPrompt)
    const result = await this.#route(run, hooks)
    // A cancelled cloud call fails by itself; the local server may have finished all the same.
    if (!result.fromCloud) failWhenAborted(hooks)
    // Whoever asks for a better version of a text compares the two; of any other, this is all that can be said.
    if (isPolishingAction(action, customPrompt)) return result.answer
    const instruction = resolveSystemPrompt(text, action, targetLanguage, customPrompt)
    return requestedText(text, instruction, result.answer) ?? fail('The model did not do what it was asked')
  }

  async generate(
    text: string,
    options: LlmGenerateOptions = {},
    hooks?: LlmCallHooks,
  ): Promise<{ text: string } & Partial<LlmGenerateResult>> {
    const merged = { ...options, ...callOptions(hooks) }
    const { answer } = await this.#route((processor) => processor.generate(text, merged), hooks)
    return answer.text.trim() ? answer : fail('The model answered nothing')
  }

  /** Once the stream is handed out, its failures are the consumer's: there is no fallback in mid-reply. */
  async openChatStream(
    messages: RoleMessage[],
    options: ChatStreamOptions = {},
    hooks?: LlmCallHooks,
  ): Promise<ChatStreamHandle> {
    const { signal } = options
    const premium = await this.#selectPremium(hooks)
    if (premium) return { generator: premium.chatStream(messages, { signal }), backend: 'premium' }
    const local = this.#dependencies.getLocal()
    if (!local.isAvailable()) {
      throw new VyraError(ErrorCode.LLMServerUnreachable, 'Local LLM (Ollama) is not available')
    }
    return { generator: local.chatStream(messages, { ...options.local, signal }), backend: 'local' }
  }

  /** Stops every generation in flight on both sides, whoever asked for it. */
  cancel(): void {
    try {
      this.#dependencies.getLocal().cancelGeneration()
    } catch (thrown) {
      log.debug(`Local cancel failed: ${causeOf(thrown)}`)
    }
    try {
      const premium = this.#premium ?? this.#dependencies.peekPremium?.()
      premium?.cancelGeneration()
    } catch (thrown) {
      log.debug(`Premium cancel failed: ${causeOf(thrown)}`)
    }
  }

  async #route<Answer>(
    run: (processor: TextProcessor) => Promise<Answer>,
    hooks: LlmCallHooks | undefined,
  ): Promise<{ answer: Answer; fromCloud: boolean }> {
    failWhenAborted(hooks)
    const premium = await this.#selectPremium(hooks)
    if (premium) {
      try {
        return { answer: await run(premium), fromCloud: true }
      } catch (thrown) {
        if (isCancellation(thrown, hooks?.signal)) throw thrown
        noteFallback(`Premium call failed: ${causeOf(thrown)}`, hooks, reasonOf(thrown))
      }
    }
    failWhenAborted(hooks)
    return { answer: await run(this.#dependencies.getLocal()), fromCloud: false }
  }

  /** Asked anew for every call, so that a changed setting or sign-in applies at once. */
  async #selectPremium(hooks: LlmCallHooks | undefined): Promise<TextProcessor | undefined> {
    if (this.#dependencies.getBackend() !== 'online') return undefined
    try {
      this.#premium = await this.#dependencies.loadPremium()
    } catch (thrown) {
      noteFallback(`Premium init failed: ${causeOf(thrown)}`, hooks, reasonOf(thrown))
      return undefined
    }
    if (this.#premium.isAvailable()) return this.#premium
    noteFallback('Premium unavailable — falling back to local Ollama', hooks, { key: 'error.signIn' })
    return undefined
  }
}

let gateway: RoutedLlmGateway | undefined

export function getLlmGateway(): RoutedLlmGateway {
  gateway ??= createRoutedLlmGateway(defaultDeps())
  return gateway
}

export function createRoutedLlmGateway(dependencies: LlmGatewayDependencies): RoutedLlmGateway {
  return new RoutedLlmGateway(dependencies)
}

function defaultDeps(): LlmGatewayDependencies {
  return {
    getBackend: () => configGet('llmBackend'),
    // Most installations never use the cloud path.
    loadPremium: async () => (await import('./premium-llm-service.ts')).getPremiumLLMService(),
    getLocal: getLocalLLMService,
  }
}

function fail(message: string): never {
  throw new VyraError(ErrorCode.LLMProcessingFailed, message)
}

/** Without own limits a backend is called without options, so that its defaults apply. */
function callOptions(hooks: LlmCallHooks | undefined): TextCallOptions | undefined {
  if (!hooks || (!hooks.signal && hooks.timeoutMs === undefined)) return undefined
  return {
    ...(hooks.signal && { signal: hooks.signal }),
    ...(hooks.timeoutMs !== undefined && { timeoutMs: hooks.timeoutMs }),
  }
}

function failWhenAborted(hooks: LlmCallHooks | undefined): void {
  if (hooks?.signal?.aborted) throw new VyraError(ErrorCode.LLMProcessingCancelled, 'LLM call cancelled')
}

/** A call that was stopped, or that ran out of time, must not be run again locally. */
function isCancellation(thrown: unknown, signal: AbortSignal | undefined): boolean {
  if (signal?.aborted) return true
  if (thrown instanceof VyraError) {
    return thrown.code === ErrorCode.LLMProcessingCancelled || thrown.code === ErrorCode.LLMProcessingTimeout
  }
  return thrown instanceof Error && thrown.name === 'AbortError'
}

function noteFallback(message: string, hooks: LlmCallHooks | undefined, reason?: Reason): void {
  log.warn(`Premium LLM fallback → local: ${message}`)
  hooks?.onFallback?.(message, reason)
}
