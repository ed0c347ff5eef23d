import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { createProbeWav, pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  failureMessage,
  measureConnection,
  messageInsideError,
  readReply,
  readSettings,
  reasonOfStatus,
  type STTDriver,
  TEST_TIMEOUT_MS,
  transcribeWithKey,
} from './driver.ts'

const TIMEOUT_MS = 25_000
const SYSTEM_TEXT =
  'You are an accurate, verbatim speech-to-text audio transcriber. Transcribe all spoken words exactly. ' +
  'Do not add quotes, commentary, notes, or intros.'

interface Reply {
  candidates?: { content?: { parts?: { text?: string }[] } }[]
}

export class GoogleDriver implements STTDriver {
  readonly id = 'google'
  readonly name = 'Google Gemini 2.0 Flash / Cloud STT'

  transcribe(pcm: Uint8Array, options: STTTranscribeOptions, config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    return transcribeWithKey('Google', settings, async () => {
      const began = Date.now()
      const body = {
        systemInstruction: { parts: [{ text: SYSTEM_TEXT }] },
        contents: [withAudio(pcmToWav(pcm), requestText(options))],
        generationConfig: { temperature: settings.temperature ?? 0 },
      }
      const response = await post(settings, body, TIMEOUT_MS)
      if (!response.ok) {
        const { status } = response
        const message = await failureMessage(response, `Google API 오류 (${status})`, messageInsideError)
        throw new VyraError(
          ErrorCode.STTTranscriptionFailed,
          status === 400 || status === 403 ? `인증/요청 실패: Google API Key를 확인하세요 (${message})` : message,
        ).because(status === 400 ? 'error.apiKey' : reasonOfStatus(status))
      }
      const reply = await readReply<Reply>(response)
      return completeResult(
        reply,
        { text: reply.candidates?.[0]?.content?.parts?.[0]?.text, confidence: 0.99 },
        { pcm, options, began },
      )
    })
  }

  async testConnection(config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    if (!settings.apiKey) return { success: false, latencyMs: 0, message: 'Google API Key를 입력해주세요.' }
    const body = {
      contents: [withAudio(createProbeWav(200), 'Respond with "OK".')],
      generationConfig: { maxOutputTokens: 5 },
    }
    return measureConnection(settings.apiKey, () => post(settings, body, TEST_TIMEOUT_MS), {
      success: (latencyMs) => `연결 성공 (지연 시간: ${latencyMs}ms, 모델: ${settings.model})`,
      failure: async (response) =>
        `연결 실패: ${await failureMessage(response, `HTTP ${response.status}`, messageInsideError)}`,
    })
  }
}

function requestText(options: STTTranscribeOptions): string {
  const language = chosenLanguage(options)
  const request = language
    ? `Transcribe the audio accurately into ${language}. Output ONLY the transcribed text.`
    : 'Transcribe the audio accurately. Output ONLY the transcribed speech verbatim, without any commentary.'
  return options.initialPrompt ? `${request} Context hints: ${options.initialPrompt}` : request
}

function withAudio(wav: Buffer, text: string) {
  return {
    role: 'user',
    parts: [{ inlineData: { mimeType: 'audio/wav', data: wav.toString('base64') } }, { text }],
  }
}

function post({ baseUrl, apiKey, model }: DriverSettings, body: unknown, timeoutMs: number) {
  const key = encodeURIComponent(apiKey)
  return patientFetch(`${baseUrl}/models/${encodeURIComponent(model)}:generateContent?key=${key}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutMs),
  })
}
