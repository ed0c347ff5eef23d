import { ErrorCode } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  failed,
  failureMessage,
  messageInsideError,
  readReply,
  readSettings,
  refusal,
  type STTDriver,
  transcribeWithKey,
  tryWithKey,
} from './driver.ts'

const TIMEOUT_MS = 25_000
const SYSTEM_TEXT =
  'You are an accurate, verbatim speech-to-text audio transcriber. Transcribe all spoken words exactly. ' +
  'Do not add quotes, commentary, notes, or intros.'

interface Reply {
  candidates?: { content?: { parts?: { text?: string; thought?: boolean }[] }; finishReason?: string }[]
}

export class GoogleDriver implements STTDriver {
  readonly id = 'google'
  readonly name = 'Google Gemini Flash'

  transcribe(pcm: Uint8Array, options: STTTranscribeOptions, config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    return transcribeWithKey('Google', settings, async () => {
      const began = Date.now()
      const body = {
        systemInstruction: { parts: [{ text: SYSTEM_TEXT }] },
        contents: [withAudio(pcmToWav(pcm), requestText(options))],
        generationConfig: { temperature: settings.temperature ?? 0 },
      }
      const response = await post(settings, body)
      if (!response.ok) {
        const { status } = response
        const message = await failureMessage(response, `Google API 오류 (${status})`, messageInsideError)
        throw refusal(
          ErrorCode.STTTranscriptionFailed,
          status === 400 || status === 403 ? `인증/요청 실패: Google API Key를 확인하세요 (${message})` : message,
          // A wrong key is a bad request here.
          status === 400 && /api key/i.test(message) ? 401 : status,
          message,
        )
      }
      const reply = await readReply<Reply>(response)
      return completeResult({ text: spokenText(reply), confidence: 0.99 }, { pcm, options, began })
    })
  }

  testConnection(config: Partial<STTProviderConfig>, options?: STTTranscribeOptions) {
    return tryWithKey('Google', this, config, options)
  }
}

/** A long answer comes in pieces, and some models send their thoughts along. */
function spokenText(reply: Partial<Reply>): string | undefined {
  const { content, finishReason } = reply.candidates?.[0] ?? {}
  // Text that was broken off, for its length or as somebody else's, would lose the words behind it.
  if (finishReason && finishReason !== 'STOP') {
    throw failed(`응답이 끝나지 않았습니다 (${finishReason})`).because('error.speechRefused', { reason: finishReason })
  }
  const parts = content?.parts?.filter(({ text, thought }) => typeof text === 'string' && !thought)
  // Who hears nobody speak, writes nothing, and the answer has no part.
  return parts?.length || finishReason ? (parts ?? []).map(({ text }) => text).join('') : undefined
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

function post({ baseUrl, apiKey, model }: DriverSettings, body: unknown) {
  const key = encodeURIComponent(apiKey)
  return patientFetch(`${baseUrl}/models/${encodeURIComponent(model)}:generateContent?key=${key}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
}
