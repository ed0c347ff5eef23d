import type { FormData, Response } from 'undici'
import { cutText } from '../../../shared/cut-text.ts'
import { causeOf, ErrorCode, type Reason, reasonOf, VyraError } from '../../../shared/errors.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { providerMeta, usableModel } from '../../../shared/speech/providers.ts'
import type {
  STTConnectionTestResult,
  STTProviderConfig,
  STTTranscribeOptions,
  TranscriptionResult,
} from '../../../shared/speech/types.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { createProbeWav, PCM16_MONO_16K_BYTES_PER_SECOND, WAV_HEADER_BYTES } from '../../audio/wav.ts'
import { makeForm } from '../../system/http-client.ts'
import { getLogger } from '../../system/logger.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { joinToSentences } from './timed-sentences.ts'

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
  /** Tries what a dictation with these options would send. Never throws. */
  testConnection(config: Partial<STTProviderConfig>, options?: STTTranscribeOptions): Promise<STTConnectionTestResult>
}

export const TEST_TIMEOUT_MS = 10_000
const TEST_SOUND_MS = 1000
const LONGEST_REFUSAL = 200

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
    model: usableModel(provider, config.modelId),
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
export async function readReply<Reply extends object>(
  response: Response,
  unreadable: TextKey = 'error.serverFailed',
): Promise<Partial<Reply>> {
  const reply: unknown = await response.json().catch((thrown: unknown) => {
    // A page of some other server, or half an answer. Anything else is the way there.
    throw thrown instanceof SyntaxError ? failed(thrown.message).because(unreadable) : thrown
  })
  return isRecord(reply) ? (reply as Partial<Reply>) : {}
}

/** Where an answer holds what. `completeResult` checks it and fills the gaps. */
interface ProviderAnswer<Part> {
  text: unknown
  language?: unknown
  duration?: unknown
  /** The timed pieces of the text; without `segment`, the whole text is one. */
  parts?: Part[]
  segment?(part: Part): TranscriptionResult['segments'][number]
  /** The pieces are single words. */
  isByWord?: boolean
  confidence?: number
}

/**
 * Only a text that is there and blank is silence. Without one the provider has failed, whatever its
 * status says, and another engine may still hear the words.
 */
export function completeResult<Part>(
  answer: ProviderAnswer<Part>,
  request: { pcm: Uint8Array; options: STTTranscribeOptions; began: number },
): TranscriptionResult {
  if (typeof answer.text !== 'string') throw failed('응답에 텍스트가 없습니다.').because('error.serverFailed')
  const text = answer.text.trim()
  if (!text) throw new VyraError(ErrorCode.STTNoAudioData, '인식된 음성이 없습니다.')
  const { language, segment, confidence = 1 } = answer
  const duration =
    Number.isFinite(answer.duration) && Number(answer.duration) > 0
      ? Number(answer.duration)
      : Math.round(request.pcm.length / PCM16_MONO_16K_BYTES_PER_SECOND)
  const parts = Array.isArray(answer.parts) ? answer.parts.filter(isRecord) : []
  const timed = segment && (parts as Part[]).map(segment).filter((piece) => typeof piece.text === 'string')
  return {
    text,
    segments: timed
      ? answer.isByWord
        ? joinToSentences(text, timed)
        : timed
      : [{ text, start: 0, end: duration, confidence }],
    // Taken for Korean or English, "quero um café" would lose its "um".
    language: (typeof language === 'string' && language) || request.options.language || 'auto',
    duration,
    processingTime: Date.now() - request.began,
  }
}

export const failed = (message: string) => new VyraError(ErrorCode.STTTranscriptionFailed, message)

/** What a refusal by its status means to the user. */
export function reasonOfStatus(status: number): TextKey {
  if (status === 401 || status === 403) return 'error.apiKey'
  return status === 402 || status === 429 ? 'error.quota' : 'error.serverFailed'
}

/** A refusal that isn't about the key or the account is about the model or what was sent: the service says what. */
export function refusal(code: number, message: string, status: number, words: string): VyraError {
  const error = new VyraError(code, message)
  const key = reasonOfStatus(status)
  return key === 'error.serverFailed' && status < 500
    ? error.because('error.speechRefused', { reason: words })
    : error.because(key)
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
    const reason = withoutSecretsInside(reasonOf(thrown), driver.apiKey)
    if (thrown instanceof VyraError) throw VyraError.fromJSON({ ...thrown.toJSON(), message, reason })
    getLogger(driver.category).error(`${driver.logLabel} ${message}`)
    const code = ErrorCode.STTTranscriptionFailed
    throw VyraError.fromJSON({ code, message: `${driver.failurePrefix}${message}`, reason })
  }
}

/** Cut last, or half a key would stay in the text. */
function withoutSecretsInside(reason: Reason | undefined, apiKey: string): Reason | undefined {
  const said = reason?.values?.reason
  if (!reason || said === undefined) return reason
  return {
    ...reason,
    values: { ...reason.values, reason: cutText(withoutSecrets(String(said), [apiKey]), LONGEST_REFUSAL) },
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

export async function tryWithKey(
  provider: string,
  driver: STTDriver,
  config: Partial<STTProviderConfig>,
  options?: STTTranscribeOptions,
): Promise<STTConnectionTestResult> {
  if (config.apiKey?.trim()) return tryTranscribing(driver, config, options)
  return { success: false, latencyMs: 0, message: `${provider} API Key를 입력해주세요.` }
}

/** One second of sound goes the whole way: what a dictation would be refused, this is refused too. */
export async function tryTranscribing(
  driver: STTDriver,
  config: Partial<STTProviderConfig>,
  options: STTTranscribeOptions = {},
): Promise<STTConnectionTestResult> {
  const began = Date.now()
  const outcome = (failure?: unknown): STTConnectionTestResult => {
    const latencyMs = Date.now() - began
    if (!failure) {
      const { model } = readSettings(driver.id, config)
      return { success: true, latencyMs, message: `연결 성공 (지연 시간: ${latencyMs}ms, 모델: ${model})` }
    }
    return {
      success: false,
      latencyMs,
      message: `연결 실패: ${causeOf(failure)}`,
      reason: reasonOf(failure) ?? { key: 'error.offline' },
    }
  }
  try {
    const sound = createProbeWav(TEST_SOUND_MS).subarray(WAV_HEADER_BYTES)
    await withTimeLimit(driver.transcribe(sound, options, config), TEST_TIMEOUT_MS, () => {
      throw new DOMException('No answer in time', 'TimeoutError')
    })
    return outcome()
  } catch (thrown) {
    // It is a tone, in which nobody speaks.
    return outcome(thrown instanceof VyraError && thrown.code === ErrorCode.STTNoAudioData ? undefined : thrown)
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
