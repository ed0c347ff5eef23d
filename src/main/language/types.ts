import type { LlmAction, RoleMessage } from '../../shared/language/types.ts'

/** A number of seconds, or a duration such as "10m". */
export type KeepAlive = string | number

export interface TextCallOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

export interface LlmGenerateOptions extends TextCallOptions {
  model?: string
  systemPrompt?: string
  /** What others asked, and how they were answered. */
  examples?: readonly (readonly [asked: string, answer: string])[]
  temperature?: number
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

/** What the gateway needs of either backend. */
export interface TextProcessor {
  isAvailable(): boolean
  processText(
    text: string,
    action: LlmAction,
    targetLanguage?: string,
    customPrompt?: string,
    options?: TextCallOptions,
  ): Promise<string>
  generate(text: string, options?: LlmGenerateOptions): Promise<{ text: string } & Partial<LlmGenerateResult>>
  chatStream(messages: RoleMessage[], options?: LlmGenerateOptions): ChatStream
  cancelGeneration(): void
}
