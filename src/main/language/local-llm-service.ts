import { availableParallelism } from 'node:os'
import type { Response } from 'undici'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { toChatRequest, toRoleMessages } from '../../shared/language/chat-request.ts'
import type { RoleMessage } from '../../shared/language/types.ts'
import { isOnThisMachine } from '../../shared/loopback.ts'
import { patientFetch } from '../system/http-client.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { ByteReader } from './byte-lines.ts'
import { getLocalModelId } from './installed-model.ts'
import { getOllamaServerUrl, LocalModelServer, log, ollamaEndpoint } from './local-model-server.ts'
import { type ModelCall, resolveMaxTokens, resolveTimeoutMs } from './model-calls.ts'
import { LOCAL_LLM_KEEP_ALIVE, ModelResidencyLedger } from './model-residency.ts'
import { describeRefusal, reasonOfOllama } from './ollama-refusal.ts'
import { type OllamaFrame, parseOllamaFrame, readNdjsonLines } from './ollama-stream.ts'
import { CONTEXT_TOKENS } from './server-room.ts'
import { SpokenAnswer, stripReasoningBlocks } from './thinking-aloud.ts'
import {
  type ChatStream,
  CUT_OFF,
  type LlmGenerateOptions,
  type LlmGenerateResult,
  LONGEST_ANSWER_TOKENS,
} from './types.ts'
import { WaitingLine } from './waiting-line.ts'

/** What a model thinks aloud counts as output, too. */
const THINKING_TOKENS = 2048
const GENERATE = { maxTokens: 2048, timeoutMs: 120_000, temperature: 0.3 }
const CHAT = { maxTokens: 2048, timeoutMs: 60_000, temperature: 0.7 }
const UNLOAD_TIMEOUT_MS = 2000
const NANOSECONDS = 1_000_000

/** Asks the local model server for text. */
export class LocalLLMService extends LocalModelServer {
  readonly residency = new ModelResidencyLedger()
  readonly #line = new WaitingLine()
  /** Models that think aloud although they are told not to. */
  readonly #thinkers = new Set<string>()

  async generate(prompt: string, options: LlmGenerateOptions = {}): Promise<LlmGenerateResult> {
    const { systemPrompt: system, examples = [] } = options
    const messages = [
      { role: 'system', content: system },
      ...examples.flatMap(([said, written]) => [
        { role: 'user', content: said },
        { role: 'assistant', content: written },
      ]),
      { role: 'user', content: prompt },
    ]
    const pieces =
      examples.length > 0
        ? this.#answer('chat', { messages, ...REFUSES_TOO_LONG }, options, GENERATE)
        : this.#answer('generate', { prompt, system, ...REFUSES_TOO_LONG }, options, GENERATE)
    for (;;) {
      const { done, value } = await pieces.next()
      if (done) return { ...value, text: stripReasoningBlocks(value.text) }
    }
  }

  /** Nothing is sent before the first piece is asked for; a consumer that stops early ends the request. */
  async *streamGenerate(
    prompt: string,
    options: LlmGenerateOptions = {},
  ): AsyncGenerator<string, LlmGenerateResult, void> {
    const question = {
      prompt,
      ...(options.raw ? { raw: true } : { system: options.systemPrompt }),
      ...REFUSES_TOO_LONG,
    }
    return yield* this.#answer('generate', question, options, GENERATE)
  }

  async *chatStream(messages: RoleMessage[], options: LlmGenerateOptions = {}): ChatStream {
    const question = { messages: toRoleMessages(toChatRequest(messages)) }
    const { text, isCut } = yield* this.#answer('chat', question, options, CHAT)
    if (!isCut || !text.trim()) return text
    yield CUT_OFF
    return text + CUT_OFF
  }

  /** Frees the memory of the models that we had loaded; those of other programs stay. */
  async unloadResidentModels(timeoutMs = UNLOAD_TIMEOUT_MS): Promise<void> {
    const unload = async (model: string) => {
      try {
        const response = await post('generate', AbortSignal.timeout(timeoutMs), { model, keep_alive: 0 })
        discard(response)
        this.residency.forget(model)
        log.info(`Ollama 모델 언로드 (model=${model}, status=${response.status})`)
      } catch (thrown) {
        log.warn(`Ollama 모델 언로드 실패 (model=${model}): ${causeOf(thrown)}`)
      }
    }
    await Promise.all(this.residency.residentModels(steadyNow()).map(unload))
  }

  /** What the model says, without what it thinks aloud. */
  async *#answer(
    path: 'generate' | 'chat',
    question: object,
    options: LlmGenerateOptions,
    defaults: typeof GENERATE,
  ): AsyncGenerator<string, LlmGenerateResult, void> {
    if (!this.isAvailable()) throw new VyraError(ErrorCode.LLMServerUnreachable, 'Ollama 서버에 연결할 수 없습니다')
    const model = options.model ?? getLocalModelId()
    // Who types has no time for thoughts.
    const hasRoomToThink = !options.raw && this.#thinkers.has(model)
    const body = {
      model,
      ...question,
      stream: true,
      keep_alive: options.keepAlive ?? LOCAL_LLM_KEEP_ALIVE,
      think: false,
      options: inferenceOptions(options, defaults, hasRoomToThink),
    }
    const answer = new SpokenAnswer()
    let text = ''
    let hasThought = false
    let last: OllamaFrame | undefined
    for await (const frame of this.#frames(path, body, options, defaults.timeoutMs)) {
      const said = answer.add(textOf(frame.response ?? frame.message?.content))
      const piece = frame.done ? said + answer.end() : said
      text += piece
      // Some servers hand out the thoughts apart from the answer.
      hasThought ||= answer.hasThought || Boolean(frame.thinking ?? frame.message?.thinking)
      if (piece) yield piece
      if (frame.done) last = frame
    }
    if (!last) throw new VyraError(ErrorCode.LLMProcessingFailed, 'Ollama stream ended before completion')
    logTimings(model, last)
    const isCut = last.done_reason === 'length'
    if (hasThought) this.#thinkers.add(model)
    // Its thoughts have used up the room of the answer.
    if (isCut && hasThought && !text && !hasRoomToThink && !options.raw) {
      return yield* this.#answer(path, question, options, defaults)
    }
    return describeResult(last, text, model, isCut)
  }

  async *#frames(
    path: string,
    body: { model: string; keep_alive: string | number },
    options: LlmGenerateOptions,
    defaultTimeoutMs: number,
  ): AsyncGenerator<OllamaFrame, void, void> {
    const timeoutMs = resolveTimeoutMs(options.timeoutMs, defaultTimeoutMs)
    const leave = await this.#takeTurn(options)
    const call = this.calls.begin(options.signal, timeoutMs)
    let reader: ByteReader | undefined
    let isComplete = false
    try {
      const response = await post(path, call.signal, body)
      if (!response.ok || !response.body) {
        throw await describeRefusal(response, body.model, `Ollama responded with ${response.status}`)
      }
      reader = response.body.getReader() as ByteReader
      for await (const line of readNdjsonLines(reader)) {
        // Lines that had arrived before the cancellation must not go on being handed out.
        call.signal.throwIfAborted()
        call.heard()
        const frame = withoutError(parseOllamaFrame(line))
        isComplete = frame.done === true
        yield frame
        if (isComplete) return
      }
      call.signal.throwIfAborted()
    } catch (thrown) {
      throw this.#toRequestError(thrown, call, 'LLM generation failed')
    } finally {
      // An aborted request has ended its reader already.
      if (!call.signal.aborted) {
        reader?.cancel().catch((thrown) => log.warn(`LLM stream reader cancellation failed: ${causeOf(thrown)}`))
      }
      if (!isComplete) call.abort('cancelled')
      if (reader) this.residency.noteRequest(body.model, body.keep_alive, steadyNow())
      leave()
      call.close()
    }
  }

  /** Answers what to call at the end. */
  async #takeTurn({ isBackground, signal }: LlmGenerateOptions): Promise<() => void> {
    if (!isBackground) return this.#line.enter()
    await this.#line.letOthersFirst(signal)
    return () => undefined
  }

  #toRequestError(thrown: unknown, call: ModelCall, prefix: string): VyraError {
    if (call.abortCause === 'timeout') {
      return new VyraError(ErrorCode.LLMProcessingTimeout, 'LLM generation timed out')
    }
    if (call.signal.aborted) return new VyraError(ErrorCode.LLMProcessingCancelled, 'LLM generation cancelled')
    // The next request may find another one.
    if (thrown instanceof VyraError && thrown.code === ErrorCode.LLMModelNotFound) void this.checkConnection()
    if (thrown instanceof VyraError) return thrown
    // The HTTP client's own kind: the server is gone, and whoever asks next should know at once.
    if (!(thrown instanceof TypeError)) return errorFrom(thrown, ErrorCode.LLMProcessingFailed, prefix)
    void this.checkAvailability()
    return errorFrom(thrown, ErrorCode.LLMServerUnreachable, prefix)
  }
}

/** The server would drop a text's beginning, or the instruction, and answer as if nothing were missing. */
const REFUSES_TOO_LONG = { truncate: false, shift: false }

let service: LocalLLMService | undefined

export function getLocalLLMService(): LocalLLMService {
  service ??= new LocalLLMService()
  return service
}

/** Polls whatever became of the start: a server that the user starts later is found as well. */
export async function startLocalLLMAvailability(): Promise<void> {
  const local = getLocalLLMService()
  local.on('availability-changed', ({ available }) => void (available && local.checkConnection()))
  await local.ensureRunning()
  local.startPolling()
}

export async function disposeLocalLLMService(): Promise<void> {
  if (!service) return
  service.cancelGeneration()
  await service.unloadResidentModels()
  service.dispose()
}

/** Leaves processors to the foreground application and the input method; a remote server has its own. */
export function localInferenceCpuOptions(serverUrl: string): { num_thread?: number } {
  return isOnThisMachine(serverUrl) ? { num_thread: inferenceCpuThreads(availableParallelism()) } : {}
}

/**
 * One thread turns a passage into a vector about as fast as two. More than there are free processors wait for
 * one another at every step, which made it twenty times slower on a busy machine.
 */
export function embeddingCpuOptions(serverUrl: string): { num_thread?: number } {
  return isOnThisMachine(serverUrl) ? { num_thread: 1 } : {}
}

export function inferenceCpuThreads(processors: number): number {
  return Math.max(1, Math.min(4, processors - 2))
}

function inferenceOptions(
  { maxTokens, temperature, stop }: LlmGenerateOptions,
  defaults: typeof GENERATE,
  hasRoomToThink: boolean,
) {
  const answerTokens = resolveMaxTokens(maxTokens, defaults.maxTokens, LONGEST_ANSWER_TOKENS)
  return {
    ...localInferenceCpuOptions(getOllamaServerUrl()),
    temperature: temperature ?? defaults.temperature,
    num_predict: answerTokens + (hasRoomToThink ? THINKING_TOKENS : 0),
    num_ctx: CONTEXT_TOKENS,
    ...(stop?.length && { stop }),
  }
}

function post(path: string, signal: AbortSignal, body: object): Promise<Response> {
  return patientFetch(ollamaEndpoint(path), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  })
}

/** The server may fail after it has promised an answer. */
function withoutError(frame: OllamaFrame | null): OllamaFrame {
  if (!frame?.error) return frame ?? {}
  const error = new VyraError(ErrorCode.LLMProcessingFailed, `Ollama reported: ${frame.error}`)
  throw error.because(reasonOfOllama(String(frame.error)) ?? 'error.modelFailed')
}

function discard(response: Response): void {
  response.body?.cancel().catch(() => {})
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function describeResult(reply: OllamaFrame, text: string, requestedModel: string, isCut: boolean): LlmGenerateResult {
  return {
    text,
    model: reply.model ?? requestedModel,
    promptTokens: reply.prompt_eval_count ?? 0,
    completionTokens: reply.eval_count ?? 0,
    totalDuration: (reply.total_duration ?? 0) / NANOSECONDS,
    ...(isCut && { isCut }),
  }
}

function logTimings(model: string, frame: OllamaFrame): void {
  const ms = (duration = 0) => Math.round(duration / NANOSECONDS)
  log.debug(
    `LLM 스트림 완료 (${model}): 프롬프트 ${frame.prompt_eval_count ?? 0}토큰 ` +
      `(캐시 ${frame.prompt_eval_cached_count ?? 0}) ${ms(frame.prompt_eval_duration)}ms, ` +
      `생성 ${frame.eval_count ?? 0}토큰 ${ms(frame.eval_duration)}ms, 총 ${ms(frame.total_duration)}ms`,
  )
}
