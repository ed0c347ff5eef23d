import type { FormData, Response } from 'undici'
import { causeOf, ErrorCode, reasonOf, VyraError } from '../../../shared/errors.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { providerMeta } from '../../../shared/speech/providers.ts'
import type {
  STTConnectionTestResult,
  STTProviderConfig,
  STTTranscribeOptions,
  TranscriptionResult,
} from '../../../shared/speech/types.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../../audio/wav.ts'
import { makeForm } from '../../system/http-client.ts'
import { getLogger } from '../../system/logger.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'

/** Turns one finished recording into text through one cloud provider. */
export interface STTDriver {
  readonly id: string
  readonly name: string
  /** `pcm` is 16 kHz mono 16-bit audio. Fails only with a VyraError. */
  transcribe(
    pcm: Uint8Array,
    options: STTTranscribeOptions,
    config: Partial<STTProviderConfig>,
  ): Promise<TranscriptionResult>
  /** Never throws. */
  testConnection(config: Partial<STTProviderConfig>): Promise<STTConnectionTestResult>
}

export const TEST_TIMEOUT_MS = 10_000

export interface DriverSettings {
  apiKey: string
  baseUrl: string
  model: string
  temperature: number | undefined
}

/** A text that is blank counts as not set; the provider's default takes its place. */
export function readSettings(provider: string, config: Partial<STTProviderConfig>): DriverSettings {
  const meta = providerMeta(provider)
  return {
    apiKey: config.apiKey?.trim() ?? '',
    baseUrl: (config.baseUrl?.trim() || meta?.defaultBaseUrl || '').replace(/\/+$/, ''),
    model: config.modelId?.trim() || meta?.defaultModel || '',
    temperature: typeof config.temperature === 'number' ? config.temperature : undefined,
  }
}

/** "auto" is never sent: without a language the provider detects it. */
export function chosenLanguage({ language }: STTTranscribeOptions): string | undefined {
  return language && language !== 'auto' ? language : undefined
}

export function wavForm(wav: Buffer<ArrayBuffer>, fileName: string): FormData {
  const form = makeForm()
  form.append('file', new Blob([wav], { type: 'audio/wav' }), fileName)
  return form
}

/** A provider's answer of any kind: what it holds is named by `Reply`, but promised by nobody. */
export async function readReply<Reply extends object>(response: Response): Promise<Partial<Reply>> {
  const reply: unknown = await response.json()
  return isRecord(reply) ? (reply as Partial<Reply>) : {}
}

/** Where an answer holds what. `completeResult` checks it and fills the gaps. */
export interface ProviderAnswer<Part> {
  text: unknown
  language?: unknown
  duration?: unknown
  /** The timed pieces of the text; without `segment`, the whole text is one. */
  parts?: Part[]
  segment?(part: Part): TranscriptionResult['segments'][number]
  confidence?: number
}

/**
 * Only a text that is there and blank is silence. Without one the provider has failed, whatever its
 * status says, and another engine may still hear the words.
 */
export function completeResult<Part>(
  reply: object,
  answer: ProviderAnswer<Part>,
  request: { pcm: Uint8Array; options: STTTranscribeOptions; began: number },
): TranscriptionResult {
  const text = typeof answer.text === 'string' ? answer.text.trim() : null
  if (text === null || (text === '' && 'error' in reply && reply.error)) throw new Error(refusalIn(reply))
  if (!text) throw new VyraError(ErrorCode.STTNoAudioData, '인식된 음성이 없습니다.')
  const { language, segment, confidence = 1 } = answer
  const duration =
    Number.isFinite(answer.duration) && Number(answer.duration) > 0
      ? Number(answer.duration)
      : Math.round(request.pcm.length / PCM16_MONO_16K_BYTES_PER_SECOND)
  const parts = Array.isArray(answer.parts) ? answer.parts.filter(isRecord) : []
  return {
    text,
    segments: segment ? (parts as Part[]).map(segment) : [{ text, start: 0, end: duration, confidence }],
    language: (typeof language === 'string' && language) || request.options.language || 'ko',
    duration,
    processingTime: Date.now() - request.began,
  }
}

/** The provider's own words for an answer that holds no text. */
function refusalIn(reply: object): string {
  const { error, promptFeedback } = reply as { error?: unknown; promptFeedback?: { blockReason?: unknown } }
  const words = [messageInsideError(reply), error, promptFeedback?.blockReason]
  return words.find((text): text is string => typeof text === 'string' && text !== '') ?? '응답에 텍스트가 없습니다.'
}

/** What a refusal by its status means to the user. */
export function reasonOfStatus(status: number): TextKey {
  if (status === 401 || status === 403) return 'error.apiKey'
  return status === 402 || status === 429 ? 'error.quota' : 'error.serverFailed'
}

/** Every failure leaves as a VyraError, and none of them tells the key. */
export async function failingSafely<Result>(
  driver: { category: string; logLabel: string; failurePrefix: string; apiKey: string },
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work()
  } catch (thrown) {
    const message = withoutSecrets(causeOf(thrown), [driver.apiKey])
    const reason = reasonOf(thrown)
    if (thrown instanceof VyraError) throw VyraError.fromJSON({ ...thrown.toJSON(), message })
    getLogger(driver.category).error(`${driver.logLabel} ${message}`)
    const code = ErrorCode.STTTranscriptionFailed
    throw VyraError.fromJSON({ code, message: `${driver.failurePrefix}${message}`, reason })
  }
}

/** For the providers that have an interface of their own. */
export function transcribeWithKey<Result>(
  provider: string,
  { apiKey }: DriverSettings,
  work: () => Promise<Result>,
): Promise<Result> {
  const driver = {
    category: `${provider}Driver`,
    logLabel: `${provider} transcribe error:`,
    failurePrefix: `${provider} STT 전사 실패: `,
    apiKey,
  }
  return failingSafely(driver, async () => {
    if (!apiKey) {
      throw new VyraError(ErrorCode.STTTranscriptionFailed, `${provider} API Key가 설정되지 않았습니다.`).because(
        'error.speechSetup',
      )
    }
    return work()
  })
}

/** Sends the test request and measures the time until its status arrives. */
export async function measureConnection(
  apiKey: string,
  send: () => Promise<Response>,
  describe: {
    success(latencyMs: number): string
    failure(response: Response): Promise<string>
  },
): Promise<STTConnectionTestResult> {
  const began = Date.now()
  try {
    const response = await send()
    const latencyMs = Date.now() - began
    if (response.ok) {
      await response.body?.cancel()
      return { success: true, latencyMs, message: describe.success(latencyMs) }
    }
    const message = withoutSecrets(await describe.failure(response), [apiKey])
    return { success: false, latencyMs, message, reason: { key: reasonOfStatus(response.status) } }
  } catch (thrown) {
    const cause = withoutSecrets(causeOf(thrown), [apiKey])
    return {
      success: false,
      latencyMs: Date.now() - began,
      message: `연결 실패: ${cause}`,
      reason: reasonOf(thrown) ?? { key: 'error.offline' },
    }
  }
}

/** The provider's own words: its JSON message, else the body's text, else `fallback`. */
export async function failureMessage(
  response: Response,
  fallback: string,
  messageOf: (body: unknown) => unknown,
): Promise<string> {
  const text = await response.text()
  try {
    const message = messageOf(JSON.parse(text))
    return typeof message === 'string' && message ? message : fallback
  } catch {
    return text || fallback
  }
}

export function messageInsideError(body: unknown): unknown {
  return (body as { error?: { message?: unknown } } | null)?.error?.message
}
