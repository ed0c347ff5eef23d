import type { FormData, Response } from 'undici'
import { causeOf, ErrorCode, VyraError } from '../../../shared/errors.ts'
import { normalizeLoopbackUrl, withProtocol } from '../../../shared/loopback.ts'
import { parseJsonOrNull } from '../../../shared/parse-json.ts'
import type {
  STTConnectionTestResult,
  STTProviderConfig,
  STTTranscribeOptions,
  TranscriptionResult,
} from '../../../shared/speech/types.ts'
import { joinTexts } from '../../../shared/typing/text/joined-texts.ts'
import { pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  failed,
  failingSafely,
  failureMessage,
  messageInsideError,
  readReply,
  readSettings,
  refusal,
  type STTDriver,
  tryTranscribing,
  wavForm,
} from './driver.ts'

const ENDPOINT = '/audio/transcriptions'
/** whisper.cpp's server writes a line for each stretch, also for those in which nobody speaks: "[BLANK_AUDIO]". */
const NOTE = /^\s*(?:\[[^\]]*\]|\([^)]*\)|[♪♫\s]*)\s*$/

/** Nobody is there, or somebody who doesn't speak HTTPS, as most servers in one's own network. */
const NO_SUCH_SERVER = /ECONNREFUSED|wrong.version.number/i
/** Not found, and no such method: servers for pages only read. */
const PATH_UNKNOWN = [404, 405, 501]

/** What tells the providers of this interface apart. */
interface Profile {
  id: string
  name: string
  category: string
  logLabel: string
  failurePrefix: string
  timeoutMs: number
  /** The models that also tell when what was said; others answer with the text alone, and refuse to be asked for more. */
  toldTimes: RegExp | null
  segmentConfidence: number
  required: 'apiKey' | 'baseUrl'
  /** What `transcribe` and the connection test say without it. */
  missing: { transcribe: string; test: string }
  refused(response: Response): Promise<VyraError>
}

interface TranscriptionReply {
  text?: string
  language?: string
  duration?: number
  segments?: { text: string; start: number; end: number; avg_logprob?: number }[]
}

abstract class OpenAICompatibleDriver implements STTDriver {
  readonly id: string
  readonly name: string
  readonly #profile: Profile

  constructor(profile: Profile) {
    this.id = profile.id
    this.name = profile.name
    this.#profile = profile
  }

  transcribe(
    pcm: Uint8Array,
    options: STTTranscribeOptions,
    config: Partial<STTProviderConfig>,
  ): Promise<TranscriptionResult> {
    const profile = this.#profile
    const settings = this.#settings(config)
    return failingSafely({ ...profile, apiKey: settings.apiKey }, async () => {
      if (!settings[profile.required]) {
        throw new VyraError(ErrorCode.STTTranscriptionFailed, profile.missing.transcribe).because('error.speechSetup')
      }
      if (!/^https?:$/.test(URL.parse(settings.baseUrl)?.protocol ?? '')) {
        throw failed(`주소가 올바르지 않습니다: ${settings.baseUrl}`).because('error.speechAddress')
      }
      const began = Date.now()
      const form = wavForm(pcmToWav(pcm), 'audio.wav')
      form.append('model', settings.model)
      const tellsTimes = profile.toldTimes?.test(settings.model) ?? false
      form.append('response_format', tellsTimes ? 'verbose_json' : 'json')
      const language = chosenLanguage(options)
      if (language) form.append('language', language)
      // These models write on as the hint is written: after a list they put commas between the words of a sentence.
      if (options.initialPrompt) form.append('prompt', options.initialPrompt.replaceAll(', ', ' '))
      if (settings.temperature !== undefined) form.append('temperature', String(settings.temperature))
      const response = await this.#post(settings, form, profile.timeoutMs).catch((thrown: unknown) => {
        const cause = causeOf(thrown)
        if (!NO_SUCH_SERVER.test(cause)) throw thrown
        throw failed(`${profile.failurePrefix}${cause}`).because('error.speechAddress')
      })
      if (!response.ok) throw await profile.refused(response)
      const isOwnServer = profile.required === 'baseUrl'
      const reply = await readReply<TranscriptionReply>(response, isOwnServer ? 'error.speechAddress' : undefined)
      return completeResult(
        {
          text: typeof reply.text === 'string' ? joinSpokenLines(reply.text) : undefined,
          language: reply.language,
          duration: reply.duration,
          parts: reply.segments,
          segment: tellsTimes
            ? ({ text, start, end, avg_logprob }) => ({
                text,
                start,
                end,
                confidence: avg_logprob === undefined ? profile.segmentConfidence : Math.exp(avg_logprob),
              })
            : undefined,
          confidence: profile.segmentConfidence,
        },
        { pcm, options, began },
      )
    })
  }

  async testConnection(
    config: Partial<STTProviderConfig>,
    options?: STTTranscribeOptions,
  ): Promise<STTConnectionTestResult> {
    const { required, missing } = this.#profile
    if (!this.#settings(config)[required]) return { success: false, latencyMs: 0, message: missing.test }
    return tryTranscribing(this, config, options)
  }

  /** An endpoint that the user has to name has no default. */
  #settings(config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    const isMissing = this.#profile.required === 'baseUrl' && !config.baseUrl?.trim()
    return { ...settings, baseUrl: isMissing ? '' : normalizeLoopbackUrl(withProtocol(settings.baseUrl)) }
  }

  #post({ baseUrl, apiKey }: { baseUrl: string; apiKey: string }, body: FormData, timeoutMs: number) {
    return patientFetch(baseUrl.endsWith(ENDPOINT) ? baseUrl : baseUrl + ENDPOINT, {
      method: 'POST',
      headers: authorization(apiKey),
      body,
      signal: AbortSignal.timeout(timeoutMs),
    })
  }
}

export class OpenAIDriver extends OpenAICompatibleDriver {
  constructor() {
    super({
      id: 'openai',
      name: 'OpenAI Whisper',
      category: 'OpenAIDriver',
      logLabel: 'OpenAI transcribe error:',
      failurePrefix: 'OpenAI STT 전사 실패: ',
      timeoutMs: 30_000,
      toldTimes: /^whisper/,
      segmentConfidence: 0.95,
      required: 'apiKey',
      missing: { transcribe: 'OpenAI API Key가 설정되지 않았습니다.', test: 'API Key를 입력해주세요.' },
      refused: (response) =>
        describeRefusal(response, 'OpenAI', {
          401: (message) => `인증 실패: API Key를 확인하세요 (${message})`,
          429: (message) => `사용량 한도 초과 또는 요청 제한 (${message})`,
        }),
    })
  }
}

export class GroqDriver extends OpenAICompatibleDriver {
  constructor() {
    super({
      id: 'groq',
      name: 'Groq Whisper (LPU 초고속)',
      category: 'GroqDriver',
      logLabel: 'Groq transcribe error:',
      failurePrefix: 'Groq STT 전사 실패: ',
      timeoutMs: 20_000,
      toldTimes: /./,
      segmentConfidence: 0.98,
      required: 'apiKey',
      missing: { transcribe: 'Groq API Key가 설정되지 않았습니다.', test: 'Groq API Key를 입력해주세요.' },
      refused: (response) =>
        describeRefusal(response, 'Groq', {
          401: (message) => `인증 실패: Groq API Key를 확인하세요 (${message})`,
          429: (message) => `Groq 요청 한도 초과 (${message})`,
        }),
    })
  }
}

/** Any server that speaks the same interface; its key is optional. */
export class CustomDriver extends OpenAICompatibleDriver {
  constructor() {
    super({
      id: 'custom',
      name: 'Custom (OpenAI-Compatible)',
      category: 'CustomDriver',
      logLabel: 'Custom driver transcribe error:',
      failurePrefix: '커스텀 STT 전사 실패: ',
      timeoutMs: 30_000,
      toldTimes: null,
      segmentConfidence: 0.95,
      required: 'baseUrl',
      missing: {
        transcribe: '커스텀 엔드포인트 URL이 설정되지 않았습니다.',
        test: '엔드포인트 URL을 입력해주세요.',
      },
      refused: async (response) => {
        const { status } = response
        const text = await response.text()
        const own = wordsOf(text)
        const words = own || text || `HTTP ${status}`
        const message = `커스텀 엔드포인트 오류 (${status}): ${words}`
        // Who transcribes, says in the common form which model is missing. Anybody else doesn't know the path.
        if (PATH_UNKNOWN.includes(status) && !own) return failed(message).because('error.speechAddress')
        return refusal(ErrorCode.STTTranscriptionFailed, message, status, words)
      },
    })
  }
}

/** What a service says in the common form; anything else may be any server's. */
function wordsOf(text: string): string {
  const words = messageInsideError(parseJsonOrNull(text))
  return typeof words === 'string' ? words : ''
}

/** A line break in a text that is typed would send it off in many a program. */
const joinSpokenLines = (text: string) => joinTexts(text.split('\n').filter((line) => !NOTE.test(line)))

const authorization = (apiKey: string): Record<string, string> => (apiKey ? { Authorization: `Bearer ${apiKey}` } : {})

async function describeRefusal(
  response: Response,
  provider: string,
  special: Record<401 | 429, (message: string) => string>,
): Promise<VyraError> {
  const { status } = response
  const message = await failureMessage(response, `${provider} API 오류 (${status})`, messageInsideError)
  return refusal(
    status === 429 ? ErrorCode.QuotaExceeded : ErrorCode.STTTranscriptionFailed,
    status === 401 || status === 429 ? special[status](message) : message,
    status,
    message,
  )
}
