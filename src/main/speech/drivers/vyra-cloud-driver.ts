import type { FormData } from 'undici'
import { ErrorCode, reasonOf, VyraError } from '../../../shared/errors.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { LOOPBACK_HOST } from '../../../shared/loopback.ts'
import type {
  STTConnectionTestResult,
  STTTranscribeOptions,
  TranscriptionResult,
} from '../../../shared/speech/types.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { pcmToWav } from '../../audio/wav.ts'
import { type CloudSyncCredentials, cloudSyncCredentials } from '../../data/cloud-access.ts'
import { makeForm, patientFetch } from '../../system/http-client.ts'
import { getLogger } from '../../system/logger.ts'
import { chosenLanguage, failed, reasonOfStatus, type STTDriver, TEST_TIMEOUT_MS } from './driver.ts'

const TIMEOUT_MS = 120_000
const TRANSCRIPT_LIMIT = 1_000_000
const DURATION_LIMIT_SECONDS = 86_400

const log = getLogger('VyraCloudDriver')

interface CloudSttGateway {
  getAccessToken(): Promise<string | null>
  getSupabaseUrl(): string
  getAnonKey(): string
}

function createCloudSttGateway(
  credentials: Pick<CloudSyncCredentials, 'accessToken'> = cloudSyncCredentials,
): CloudSttGateway {
  return {
    getAccessToken: () => credentials.accessToken(),
    getSupabaseUrl: () => cloudSyncCredentials.getSupabaseUrl(),
    getAnonKey: () => cloudSyncCredentials.getAnonKey(),
  }
}

/** The product's own provider: no key, but a signed-in cloud account. */
export class VyraCloudDriver implements STTDriver {
  readonly id = 'vyra-cloud'
  readonly name = 'Vyra Cloud STT (Managed)'
  readonly #gateway: CloudSttGateway

  constructor(gateway: CloudSttGateway = createCloudSttGateway()) {
    this.#gateway = gateway
  }

  async transcribe(pcm: Uint8Array, options: STTTranscribeOptions): Promise<TranscriptionResult> {
    if (!(pcm instanceof Uint8Array) || pcm.length === 0) {
      throw new VyraError(ErrorCode.STTNoAudioData, '전사할 오디오가 없습니다.')
    }
    try {
      const access = await this.#access()
      const form = makeForm()
      form.append('audio', new Blob([pcmToWav(pcm)], { type: 'audio/wav' }), 'recording.wav')
      const language = chosenLanguage(options)
      if (language) form.append('language_code', language)
      const began = Date.now()
      log.info('Sending audio to authenticated Vyra Cloud STT Edge gateway')
      const response = await post(access, form, TIMEOUT_MS)
      if (!response.ok)
        throw failed(`Vyra Cloud STT 요청 실패 (${response.status})`).because(reasonOfAccount(response.status))
      const answer = parseCloudSttPayload(await response.json().catch(() => null))
      return {
        text: answer.transcript,
        segments: [{ text: answer.transcript, start: 0, end: answer.duration, confidence: answer.confidence }],
        language: answer.language,
        duration: answer.duration,
        processingTime: Date.now() - began,
      }
    } catch (thrown) {
      if (thrown instanceof VyraError) throw thrown
      log.error('Vyra Cloud driver transcribe error')
      throw failed('Vyra Cloud STT 전사에 실패했습니다.').because(reasonOf(thrown)?.key ?? 'error.offline')
    }
  }

  /** An empty form, refused once the caller is let in, proves the way without any audio. */
  async testConnection(): Promise<STTConnectionTestResult> {
    const began = Date.now()
    try {
      const { status, body } = await post(await this.#access(), makeForm(), TEST_TIMEOUT_MS)
      const latencyMs = Date.now() - began
      await body?.cancel()
      return [400, 413, 415].includes(status)
        ? { success: true, latencyMs, message: `Vyra Cloud STT 인증 경로 준비됨 (${latencyMs}ms)` }
        : {
            success: false,
            latencyMs,
            message: `Vyra Cloud 연결 실패 (HTTP ${status})`,
            reason: { key: reasonOfAccount(status) },
          }
    } catch (thrown) {
      const message = 'Vyra Cloud 연결 또는 인증에 실패했습니다.'
      const reason = reasonOf(thrown) ?? ({ key: 'error.offline' } as const)
      return { success: false, latencyMs: Date.now() - began, message, reason }
    }
  }

  async #access(): Promise<Access> {
    const token = await this.#gateway.getAccessToken()
    const baseUrl = this.#gateway.getSupabaseUrl()
    const publishableKey = this.#gateway.getAnonKey()
    if (!token || !baseUrl || !publishableKey) {
      throw failed('Vyra Cloud STT는 로그인과 Supabase 설정이 필요합니다.').because('error.signIn')
    }
    return { token, endpoint: edgeEndpoint(baseUrl), publishableKey }
  }
}

interface Access {
  token: string
  endpoint: string
  publishableKey: string
}

/** The function's address; the account's token goes nowhere but over HTTPS or to this machine. */
export function edgeEndpoint(baseUrl: string): string {
  const url = URL.parse('/functions/v1/stt-proxy', baseUrl)
  const isLocal = url?.protocol === 'http:' && ['localhost', LOOPBACK_HOST].includes(url.hostname)
  if (!url || (url.protocol !== 'https:' && !isLocal) || url.username || url.password) {
    throw failed('Vyra Cloud STT 서버 설정이 올바르지 않습니다.')
  }
  return url.href
}

export function parseCloudSttPayload(value: unknown) {
  const invalid = () => failed('Vyra Cloud STT 응답이 올바르지 않습니다.')
  if (!isRecord(value)) throw invalid()
  const { transcript, confidence, language_code: language, duration_seconds: duration, provider } = value
  if (typeof transcript === 'string' && !transcript.trim()) {
    throw new VyraError(ErrorCode.STTNoAudioData, '인식된 음성이 없습니다.')
  }
  if (
    typeof transcript !== 'string' ||
    transcript.length > TRANSCRIPT_LIMIT ||
    !isWithin(confidence, 1) ||
    typeof language !== 'string' ||
    !/^[a-z]{2,3}(-[a-z0-9]{2,8})?$/i.test(language) ||
    !isWithin(duration, DURATION_LIMIT_SECONDS) ||
    typeof provider !== 'string' ||
    !/^[a-z0-9._-]{1,64}$/.test(provider)
  ) {
    throw invalid()
  }
  return { transcript: transcript.trim(), confidence, language, duration }
}

function isWithin(value: unknown, maximum: number): value is number {
  return typeof value === 'number' && value >= 0 && value <= maximum
}

function post({ endpoint, token, publishableKey }: Access, body: FormData, timeoutMs: number) {
  return patientFetch(endpoint, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, apikey: publishableKey },
    body,
    signal: AbortSignal.timeout(timeoutMs),
  })
}

/** It knows the account, and no key. */
function reasonOfAccount(status: number): TextKey {
  return status === 401 ? 'error.signIn' : reasonOfStatus(status)
}
