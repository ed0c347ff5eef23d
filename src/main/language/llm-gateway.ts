import { causeOf, ErrorCode, type Reason, reasonOf, VyraError } from '../../shared/errors.ts'
import { LLM_PROXY_CHAT_LIMITS } from '../../shared/language/chat-request.ts'
import { acceptAnswer, acceptPolished, askedInTags } from '../../shared/language/model-answers.ts'
import type { LlmAction, RoleMessage } from '../../shared/language/types.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { halvesOf } from './divided-text.ts'
import { getLocalLLMService } from './local-llm-service.ts'
import { getOnlineLLMService } from './online-llm-service.ts'
import { textTask } from './prompts.ts'
import { stripReasoningBlocks } from './thinking-aloud.ts'
import type {
  ChatStream,
  LlmGenerateOptions,
  LlmGenerateResult,
  LlmTask,
  TextCallOptions,
  TextProcessor,
} from './types.ts'

const log = getLogger('LlmGateway')

interface LlmCallHooks extends TextCallOptions {
  /** Told why a call that should have gone to the cloud is served locally. */
  onFallback?: (message: string, reason?: Reason) => void
}

type LlmAnswer = { text: string } & Partial<LlmGenerateResult>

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
  /** The one that the user runs, while it is chosen and signed in to. */
  getOwnServer?(): TextProcessor | undefined
  getLocal(): TextProcessor
}

/**
 * The one entry to language models: chooses who answers each call, and hands out no answer that wasn't asked for.
 * Callers get a sound text or a failure.
 */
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
    return (await this.generate(text, textTask(text, action, targetLanguage, customPrompt), hooks)).text
  }

  async generate(text: string, task: LlmTask = {}, hooks: LlmCallHooks = {}): Promise<LlmAnswer> {
    const halves = task.halves && halvesOf(text)
    if (!halves) return this.#ask(text, task, hooks)
    if (text.length <= LLM_PROXY_CHAT_LIMITS.maxMessageChars) {
      try {
        return await this.#ask(text, task, hooks)
      } catch (thrown) {
        if (!(thrown instanceof VyraError && TOO_MUCH.includes(thrown.code))) throw thrown
        log.info(`The model is asked for both halves of a text: ${thrown.message}`)
      }
    }
    const [first, gap, second] = halves
    const half = { ...task, ownWords: undefined }
    const one = await this.generate(first, half, hooks)
    const other = await this.generate(second, half, hooks)
    return { ...other, text: one.text + gap + other.text }
  }

  async #ask(source: string, task: LlmTask, hooks: LlmCallHooks): Promise<LlmAnswer> {
    const { onFallback: _, ...limits } = hooks
    const { systemPrompt: instruction, ownWords, translatedInto, isOwnText, isReply } = task
    // A text that is only written better comes with examples, which do more.
    const systemPrompt = instruction && !isOwnText && !isReply ? askedInTags(instruction) : instruction
    const asked = { ...task, ...limits, systemPrompt }
    const answer = await this.#route((processor) => processor.generate(source, asked), hooks)
    // A cancelled cloud call fails by itself; the local server may have finished all the same.
    failWhenAborted(hooks)
    if (answer.isCut) throw unusable('The model has no room for the whole answer')
    const said = plainText(answer.text)
    if (!said.trim()) throw unusable('The model answered nothing')
    if (isReply) return { ...answer, text: said }
    if (isOwnText) {
      const own = acceptPolished(source, said)
      if (own === null) log.info('The polished text is not the given one any more: it stays as it was')
      return { ...answer, text: own ?? source }
    }
    const text = acceptAnswer({ instruction, message: source, ownWords, translatedInto }, said)
    if (text === null) throw unusable('The model did not do what it was asked')
    return { ...answer, text }
  }

  /** Once the stream is handed out, its failures are the consumer's: there is no fallback in mid-reply. */
  async openChatStream(
    messages: RoleMessage[],
    { signal, local: localOptions }: ChatStreamOptions = {},
    hooks?: LlmCallHooks,
  ): Promise<ChatStreamHandle> {
    const remote = this.#dependencies.getOwnServer?.() ?? (await this.#selectPremium(hooks))
    if (remote) return { generator: withAnswer(remote.chatStream(messages, { signal })), backend: 'premium' }
    const local = this.#dependencies.getLocal()
    if (!local.isAvailable()) {
      throw new VyraError(ErrorCode.LLMServerUnreachable, 'Local LLM (Ollama) is not available')
    }
    return { generator: withAnswer(local.chatStream(messages, { ...localOptions, signal })), backend: 'local' }
  }

  /** Stops every generation in flight, whoever asked for it. */
  cancel(): void {
    const { getLocal, getOwnServer } = this.#dependencies
    for (const processor of [getLocal(), getOwnServer?.(), this.#premium]) processor?.cancelGeneration()
  }

  async #route<Answer>(
    run: (processor: TextProcessor) => Promise<Answer>,
    hooks: LlmCallHooks | undefined,
  ): Promise<Answer> {
    failWhenAborted(hooks)
    const own = this.#dependencies.getOwnServer?.()
    // Whoever runs a server wants to know when it fails.
    if (own) return run(own)
    const premium = await this.#selectPremium(hooks)
    if (premium) {
      try {
        return await run(premium)
      } catch (thrown) {
        if (isCancellation(thrown, hooks?.signal)) throw thrown
        noteFallback(`Premium call failed: ${causeOf(thrown)}`, hooks, reasonOf(thrown))
      }
    }
    failWhenAborted(hooks)
    return run(this.#dependencies.getLocal())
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
    getOwnServer: () =>
      configGet('llmBackend') === 'online' && configGet('authToken') ? getOnlineLLMService() : undefined,
    // Most installations never use the cloud path.
    loadPremium: async () => (await import('./premium-llm-service.ts')).getPremiumLLMService(),
    getLocal: getLocalLLMService,
  }
}

/** Returns the answer. One that says nothing would leave the question with nothing under it. */
async function* withAnswer(stream: ChatStream): ChatStream {
  let reply = ''
  for await (const piece of stream) {
    reply += piece
    yield piece
  }
  const answer = stripReasoningBlocks(reply)
  if (!answer) throw unusable('The model answered nothing')
  return answer
}

const TOO_MUCH: readonly number[] = [ErrorCode.LLMPromptTooLong, ErrorCode.LLMResponseParseFailed]

/** Some characters are orders to a terminal, or turn the text around them. With the last sign models end their turn. */
function plainText(answer: string): string {
  return answer
    .replace(answer.includes('<s>') ? /<\|\w+\|>\s*$/ : /(?:<\/s>|<\|\w+\|>)\s*$/, '')
    .replace(/\r\n?/g, '\n')
    .replace(/(?![\n\t])\p{Cc}|[\u202a-\u202e\u2066-\u2069]/gu, '')
}

function unusable(message: string): VyraError {
  return new VyraError(ErrorCode.LLMResponseParseFailed, message)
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
