import { cutText } from '../../../shared/cut-text.ts'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { bufferToBody, createProbeWav, pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  failureMessage,
  measureConnection,
  readReply,
  readSettings,
  reasonOfStatus,
  type STTDriver,
  TEST_TIMEOUT_MS,
  transcribeWithKey,
} from './driver.ts'

const TIMEOUT_MS = 25_000
const KEYWORDS_LIMIT = 200

interface Alternative {
  transcript?: string
  confidence?: number
  detected_language?: string
  words?: { word: string; start: number; end: number; confidence?: number }[]
}

interface Reply {
  metadata?: { duration?: number }
  results?: { channels?: { alternatives?: Alternative[] }[] }
}

export class DeepgramDriver implements STTDriver {
  readonly id = 'deepgram'
  readonly name = 'Deepgram (Nova-3 최고 정확도)'

  transcribe(pcm: Uint8Array, options: STTTranscribeOptions, config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    return transcribeWithKey('Deepgram', settings, async () => {
      const began = Date.now()
      const query = new URLSearchParams({ model: settings.model, smart_format: 'true', punctuate: 'true' })
      const language = chosenLanguage(options)
      if (language) query.append('language', language)
      else query.append('detect_language', 'true')
      if (options.initialPrompt) query.append('keywords', cutText(options.initialPrompt, KEYWORDS_LIMIT))
      const response = await post(settings, String(query), pcmToWav(pcm), TIMEOUT_MS)
      if (!response.ok) {
        const { status } = response
        const message = await failureMessage(response, `Deepgram API 오류 (${status})`, messageOf)
        throw new VyraError(
          ErrorCode.STTTranscriptionFailed,
          status === 401 || status === 403 ? `인증 실패: Deepgram API Key를 확인하세요 (${message})` : message,
        ).because(reasonOfStatus(status))
      }
      const reply = await readReply<Reply>(response)
      const best = reply.results?.channels?.[0]?.alternatives?.[0]
      return completeResult(
        reply,
        {
          text: best?.transcript,
          language: best?.detected_language,
          duration: reply.metadata?.duration,
          parts: best?.words,
          segment: ({ word, start, end, confidence }) => ({
            text: word,
            start,
            end,
            confidence: confidence || best?.confidence || 0.98,
          }),
        },
        { pcm, options, began },
      )
    })
  }

  async testConnection(config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    if (!settings.apiKey) return { success: false, latencyMs: 0, message: 'Deepgram API Key를 입력해주세요.' }
    const query = `model=${encodeURIComponent(settings.model)}&punctuate=true`
    return measureConnection(settings.apiKey, () => post(settings, query, createProbeWav(300), TEST_TIMEOUT_MS), {
      success: (latencyMs) => `연결 성공 (지연 시간: ${latencyMs}ms, 모델: ${settings.model})`,
      failure: async (response) => `연결 실패: ${await failureMessage(response, `HTTP ${response.status}`, messageOf)}`,
    })
  }
}

function post({ baseUrl, apiKey }: DriverSettings, query: string, wav: Buffer<ArrayBuffer>, timeoutMs: number) {
  return patientFetch(`${baseUrl}/v1/listen?${query}`, {
    method: 'POST',
    headers: { Authorization: `Token ${apiKey}`, 'Content-Type': 'audio/wav' },
    body: bufferToBody(wav),
    signal: AbortSignal.timeout(timeoutMs),
  })
}

function messageOf(body: unknown): unknown {
  const { err_msg, message } = (body ?? {}) as { err_msg?: unknown; message?: unknown }
  return err_msg || message
}
