import { termsInHint } from '../../../shared/dictation/transcript-glossary.ts'
import { ErrorCode } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { bufferToBody, pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  failureMessage,
  readReply,
  readSettings,
  refusal,
  type STTDriver,
  transcribeWithKey,
  tryWithKey,
} from './driver.ts'

const TIMEOUT_MS = 25_000

interface Alternative {
  transcript?: string
  confidence?: number
  words?: { word: string; start: number; end: number; confidence?: number }[]
}

interface Reply {
  metadata?: { duration?: number }
  results?: { channels?: { detected_language?: string; alternatives?: Alternative[] }[] }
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
      // The third generation refuses the field that all others know.
      const field = settings.model.startsWith('nova-3') ? 'keyterm' : 'keywords'
      for (const term of termsInHint(options.initialPrompt)) query.append(field, term)
      const response = await post(settings, String(query), pcmToWav(pcm))
      if (!response.ok) {
        const { status } = response
        const message = await failureMessage(response, `Deepgram API 오류 (${status})`, messageOf)
        throw refusal(
          ErrorCode.STTTranscriptionFailed,
          status === 401 || status === 403 ? `인증 실패: Deepgram API Key를 확인하세요 (${message})` : message,
          status,
          message,
        )
      }
      const reply = await readReply<Reply>(response)
      const channel = reply.results?.channels?.[0]
      const best = channel?.alternatives?.[0]
      return completeResult(
        {
          text: best?.transcript,
          language: channel?.detected_language,
          duration: reply.metadata?.duration,
          parts: best?.words,
          isByWord: true,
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

  testConnection(config: Partial<STTProviderConfig>, options?: STTTranscribeOptions) {
    return tryWithKey('Deepgram', this, config, options)
  }
}

function post({ baseUrl, apiKey }: DriverSettings, query: string, wav: Buffer<ArrayBuffer>) {
  return patientFetch(`${baseUrl}/v1/listen?${query}`, {
    method: 'POST',
    headers: { Authorization: `Token ${apiKey}`, 'Content-Type': 'audio/wav' },
    body: bufferToBody(wav),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
}

function messageOf(body: unknown): unknown {
  const { err_msg, message } = (body ?? {}) as { err_msg?: unknown; message?: unknown }
  return err_msg || message
}
