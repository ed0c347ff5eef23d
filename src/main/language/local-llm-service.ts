import { availableParallelism } from 'node:os'
import type { Response } from 'undici'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { toChatRequest, toRoleMessages } from '../../shared/language/chat-request.ts'
import type { LlmAction, RoleMessage } from '../../shared/language/types.ts'
import { isOnThisMachine } from '../../shared/loopback.ts'
import { patientFetch } from '../system/http-client.ts'
import type { ByteReader } from './byte-lines.ts'
import { getLocalModelId, getOllamaServerUrl, LocalModelServer, log, ollamaEndpoint } from './local-model-server.ts'
import { type ModelCall, resolveMaxTokens, resolveTimeoutMs } from './model-calls.ts'
import { LOCAL_LLM_KEEP_ALIVE, ModelResidencyLedger } from './model-residency.ts'
import { describeRefusal, reasonOfOllama } from './ollama-refusal.ts'
import { type OllamaFrame, parseOllamaFrame, readNdjsonLines } from './ollama-stream.ts'
import { polishingExamples, resolveSystemPrompt } from './prompts.ts'
import { CONTEXT_TOKENS } from './server-room.ts'
import { noteThoughts, SpokenAnswer, thinksAloud, withoutThinking } from './thinking-aloud.ts'
import type { ChatStream, LlmGenerateOptions, LlmGenerateResult, TextCallOptions } from './types.ts'
import { WaitingLine } from './waiting-line.ts'

const MAX_OUTPUT_TOKENS = 4096
/** What a model thinks aloud counts as output, too. */
const THINKING_TOKENS = 2048
const GENERATE = { maxTokens: 2048, timeoutMs: 120_000, temperature: 0.3 }
const CHAT = { maxTokens: 512, timeoutMs: 60_000, temperature: 0.7 }
const UNLOAD_TIMEOUT_MS = 2000
const NANOSECONDS = 1_000_000

interface StreamTexts {
  failed: string
  refused: (status: number) => string
  endedEarly: string
  cancelFailed: string
}

/** Asks the local model server for text. */
export class LocalLLMService extends LocalModelServer {
  readonly residency = new ModelResidencyLedger()
  readonly #line = new WaitingLine()

  async generate(prompt: string, options: LlmGenerateOptions = {}): Promise<LlmGenerateResult> {
    const model = options.model ?? getLocalModelId()
    const wasKnown = thinksAloud(model)
    const result = await this.#generate(prompt, options, model)
    // It has used up its room with thinking, and gets more.
    return result.isCut && !wasKnown && thinksAloud(model) ? this.#generate(prompt, options, model) : result
  }

  /** Nothing is sent before the first piece is asked for; a consumer that stops early ends the request. */
  async *streamGenerate(
    prompt: string,
    options: LlmGenerateOptions = {},
  ): AsyncGenerator<string, LlmGenerateResult, void> {
    this.#requireServer('Ollama 서버에 연결할 수 없습니다')
    const model = options.model ?? getLocalModelId()
    const body = {
      model,
      prompt,
      ...(options.raw ? { raw: true } : { system: options.systemPrompt }),
      stream: true,
      keep_alive: options.keepAlive ?? LOCAL_LLM_KEEP_ALIVE,
      think: false,
      ...REFUSES_TOO_LONG,
      options: { ...inferenceOptions(options, GENERATE), ...(options.stop?.length && { stop: options.stop }) },
    }
    const answer = new SpokenAnswer(model)
    let text = ''
    for await (const frame of this.#frames('generate', body, options, GENERATE.timeoutMs, GENERATE_TEXTS)) {
      const isDone = frame.done === true
      const token = answer.add(textOf(frame.response)) + (isDone ? answer.end() : '')
      text += token
      if (token || isDone) this.emit('token', { token, done: isDone })
      if (token) yield token
      if (!isDone) continue
      logTimings(model, frame)
      const result = describeResult(frame, text, model)
      this.emit('complete', { result })
      return result
    }
    throw new VyraError(ErrorCode.LLMProcessingFailed, GENERATE_TEXTS.endedEarly)
  }

  async *chatStream(messages: RoleMessage[], options: LlmGenerateOptions = {}): ChatStream {
    this.#requireServer('Ollama server not available')
    const model = options.model ?? getLocalModelId()
    const body = {
      model,
      messages: toRoleMessages(toChatRequest(messages)),
      stream: true,
      keep_alive: options.keepAlive ?? LOCAL_LLM_KEEP_ALIVE,
      think: false,
      options: inferenceOptions(options, CHAT, model),
    }
    const answer = new SpokenAnswer(model)
    const wasKnown = thinksAloud(model)
    let reply = ''
    let thoughts: unknown
    let isDone = false
    for await (const frame of this.#frames('chat', body, options, CHAT.timeoutMs, CHAT_TEXTS)) {
      const piece = answer.add(textOf(frame.message?.content)) + (frame.done ? answer.end() : '')
      reply += piece
      thoughts ||= frame.message?.thinking
      if (piece) yield piece
      isDone = frame.done === true
      if (isDone) break
    }
    if (!isDone) throw new VyraError(ErrorCode.LLMProcessingFailed, CHAT_TEXTS.endedEarly)
    if (reply.trim()) return reply
    noteThoughts(model, answer.heard, thoughts)
    // It has used up its room with thinking, and gets more.
    if (!wasKnown && thinksAloud(model)) return yield* this.chatStream(messages, options)
    throw new VyraError(ErrorCode.LLMProcessingFailed, 'The model answered nothing')
  }

  async processText(
    text: string,
    action: LlmAction,
    targetLanguage?: string,
    customPrompt?: string,
    options: TextCallOptions = {},
  ): Promise<string> {
    const { signal, timeoutMs } = options
    if (signal?.aborted) throw new VyraError(ErrorCode.LLMProcessingCancelled, 'LLM processing was cancelled')
    const examples = polishingExamples(text, action, customPrompt)
    const result = await this.generate(text, {
      systemPrompt: resolveSystemPrompt(text, action, targetLanguage, customPrompt),
      examples,
      signal,
      timeoutMs,
      maxTokens: examples.length > 0 ? mostTokensOf(text) : MAX_OUTPUT_TOKENS,
    })
    if (!result.text) {
      throw new VyraError(ErrorCode.LLMProcessingFailed, 'Local LLM returned empty text after reasoning strip')
    }
    // It takes the place of the user's own text, whose end must not go missing unnoticed.
    if (result.isCut) throw new VyraError(ErrorCode.LLMProcessingFailed, 'Local LLM cut the text off before its end')
    return result.text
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
    await Promise.all(this.residency.residentModels(Date.now()).map(unload))
  }

  #requireServer(message: string): void {
    if (!this.isAvailable()) throw new VyraError(ErrorCode.LLMServerUnreachable, message)
  }

  async #generate(prompt: string, options: LlmGenerateOptions, model: string): Promise<LlmGenerateResult> {
    this.#requireServer('Ollama 서버에 연결할 수 없습니다')
    const keepAlive = options.keepAlive ?? LOCAL_LLM_KEEP_ALIVE
    const settings = inferenceOptions(options, GENERATE, model)
    const timeoutMs = resolveTimeoutMs(options.timeoutMs, GENERATE.timeoutMs)
    const leave = await this.#takeTurn(options)
    const call = this.calls.begin(options.signal, timeoutMs)
    try {
      const { systemPrompt: system, examples = [] } = options
      const messages = [
        { role: 'system', content: system },
        ...examples.flatMap(([said, written]) => [
          { role: 'user', content: said },
          { role: 'assistant', content: written },
        ]),
        { role: 'user', content: prompt },
      ]
      const response = await post(examples.length > 0 ? 'chat' : 'generate', call.signal, {
        model,
        ...(examples.length > 0 ? { messages } : { prompt, system }),
        stream: false,
        keep_alive: keepAlive,
        think: false,
        ...REFUSES_TOO_LONG,
        options: settings,
      })
      if (!response.ok) {
        throw await describeRefusal(response, model, GENERATE_TEXTS.refused(response.status), response.statusText)
      }
      const reply = withoutError((await response.json()) as OllamaFrame | null)
      this.residency.noteRequest(model, keepAlive, Date.now())
      const text = textOf(reply.response ?? reply.message?.content)
      noteThoughts(model, text, reply.thinking ?? reply.message?.thinking)
      const result = describeResult(reply, withoutThinking(text), model)
      if (reply.done_reason === 'length') result.isCut = true
      this.emit('complete', { result })
      return result
    } catch (thrown) {
      throw this.#toRequestError(thrown, call, 'LLM generation failed')
    } finally {
      leave()
      call.close()
    }
  }

  async *#frames(
    path: string,
    body: { model: string; keep_alive: string | number },
    options: LlmGenerateOptions,
    defaultTimeoutMs: number,
    texts: StreamTexts,
  ): AsyncGenerator<OllamaFrame, void, void> {
    const timeoutMs = resolveTimeoutMs(options.timeoutMs, defaultTimeoutMs)
    const leave = await this.#takeTurn(options)
    const call = this.calls.begin(options.signal, timeoutMs)
    let reader: ByteReader | undefined
    let isComplete = false
    try {
      const response = await post(path, call.signal, body)
      if (!response.ok || !response.body) {
        throw await describeRefusal(response, body.model, texts.refused(response.status))
      }
      reader = response.body.getReader() as ByteReader
      for await (const line of readNdjsonLines(reader)) {
        // Lines that had arrived before the cancellation must not go on being handed out.
        call.signal.throwIfAborted()
        const frame = withoutError(parseOllamaFrame(line))
        isComplete = frame.done === true
        yield frame
        if (isComplete) return
      }
      call.signal.throwIfAborted()
    } catch (thrown) {
      throw this.#toRequestError(thrown, call, texts.failed)
    } finally {
      // An aborted request has ended its reader already.
      if (!call.signal.aborted) {
        reader?.cancel().catch((thrown) => log.warn(`${texts.cancelFailed}: ${causeOf(thrown)}`))
      }
      if (!isComplete) call.abort('cancelled')
      if (reader) this.residency.noteRequest(body.model, body.keep_alive, Date.now())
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

/** Of a text that is only written better. A weak model that goes on and on would keep its user waiting. */
function mostTokensOf(text: string): number {
  // A token is at least a syllable, or a word's part; some models need two for a syllable of Korean.
  const tokens = /[^\p{Script=Latin}\p{P}\p{N}\s]/u.test(text) ? text.length * 2 : text.length / 2
  return Math.min(MAX_OUTPUT_TOKENS, Math.round(tokens) + 60)
}

const GENERATE_TEXTS: StreamTexts = {
  failed: 'LLM streaming failed',
  refused: (status) => `Ollama responded with ${status}`,
  endedEarly: 'Ollama stream ended before completion',
  cancelFailed: 'LLM stream reader cancellation failed',
}
const CHAT_TEXTS: StreamTexts = {
  failed: 'LLM chat streaming failed',
  refused: (status) => `Chat API error: ${status}`,
  endedEarly: 'Ollama chat stream ended before completion',
  cancelFailed: 'LLM chat reader cancellation failed',
}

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

/**
 * Threads wait for one another, and one that gets no processor for a moment holds up all. On a busy machine with
 * eight processors two were as fast as ever, and four fifty times slower.
 */
export function inferenceCpuThreads(processors: number): number {
  return Math.max(1, Math.min(4, Math.round(processors / 4) || 1))
}

/** With `model`, its thoughts don't take the room of the answer. Who types has no time for them. */
function inferenceOptions(
  options: LlmGenerateOptions,
  defaults: { maxTokens: number; temperature: number },
  model?: string,
) {
  const answerTokens = resolveMaxTokens(options.maxTokens, defaults.maxTokens, MAX_OUTPUT_TOKENS)
  const thinkingTokens = model !== undefined && thinksAloud(model) ? THINKING_TOKENS : 0
  return {
    ...localInferenceCpuOptions(getOllamaServerUrl()),
    temperature: options.temperature ?? defaults.temperature,
    num_predict: Math.min(answerTokens + thinkingTokens, MAX_OUTPUT_TOKENS),
    num_ctx: CONTEXT_TOKENS,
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

function describeResult(reply: OllamaFrame, text: string, requestedModel: string): LlmGenerateResult {
  return {
    text,
    model: reply.model ?? requestedModel,
    promptTokens: reply.prompt_eval_count ?? 0,
    completionTokens: reply.eval_count ?? 0,
    totalDuration: (reply.total_duration ?? 0) / NANOSECONDS,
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
