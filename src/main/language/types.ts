import type { RoleMessage } from '../../shared/language/types.ts'

/** Of any model, whatever was asked. */
export const LONGEST_ANSWER_TOKENS = 4096
/** Stands where the end of a conversation's answer is missing. */
export const CUT_OFF = ' …'

/** A number of seconds, or a duration such as "10m". */
export type KeepAlive = string | number

export interface TextCallOptions {
  signal?: AbortSignal
  /** How long nothing may come. Whoever is still writing has all the time. */
  timeoutMs?: number
}

export interface LlmGenerateOptions extends TextCallOptions {
  model?: string
  systemPrompt?: string
  /** What others asked, and how they were answered. */
  examples?: readonly (readonly [asked: string, answer: string])[]
  temperature?: number
  /** How long the answer can be. What a model thinks aloud has room of its own. */
  maxTokens?: number
  /** Nobody waits for the answer: the local server is asked when nobody waits for another one. */
  isBackground?: boolean
  keepAlive?: KeepAlive
  /** Sends the prompt as it is, without the model's chat template and without a system prompt. */
  raw?: boolean
  stop?: string[]
}

export interface LlmGenerateResult {
  text: string
  model: string
  promptTokens: number
  completionTokens: number
  /** Milliseconds. */
  totalDuration: number
  /** Its end is missing for want of room. */
  isCut?: boolean
}

/** Yields the reply piece by piece and returns it whole. */
export type ChatStream = AsyncGenerator<string, string, void>

/** What is asked, and what of the answer can be judged by anyone. */
export interface LlmTask extends LlmGenerateOptions {
  /** The answer is the given text, only written better. Where a model wrote another one, it stays as it was. */
  isOwnText?: boolean
  /** The answer speaks to whoever asked, and may be that there is none. */
  isReply?: boolean
  /** The answer is a translation into this language, by its English name. */
  translatedInto?: string
  /** What is too much for a model may be asked for in halves, whose answers go one behind the other. */
  halves?: boolean
  /** What the answer is made of, where the message also says what to do with it. */
  ownWords?: string
}

/** What the gateway needs of each backend: it answers, and judges nothing. */
export interface TextProcessor {
  isAvailable(): boolean
  generate(text: string, options?: LlmGenerateOptions): Promise<{ text: string } & Partial<LlmGenerateResult>>
  chatStream(messages: RoleMessage[], options?: LlmGenerateOptions): ChatStream
  cancelGeneration(): void
}
