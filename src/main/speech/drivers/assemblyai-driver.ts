import { setTimeout as delay } from 'node:timers/promises'
import type { BodyInit, Response } from 'undici'
import { termsInHint } from '../../../shared/dictation/transcript-glossary.ts'
import { ErrorCode, type VyraError } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { bufferToBody, pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  failed,
  failureMessage,
  readReply,
  readSettings,
  refusal,
  type STTDriver,
  transcribeWithKey,
  tryWithKey,
} from './driver.ts'

const UPLOAD_TIMEOUT_MS = 20_000
const JOB_TIMEOUT_MS = 15_000
const POLL_TIMEOUT_MS = 10_000
const POLL_INTERVAL_MS = 600
const POLLS = 30
const KEY_TERMS = { most: 100, words: 6 }
/** Takes over for the languages that the newest one doesn't know. */
const MODEL_FOR_ALL_LANGUAGES = 'universal-2'

interface Job {
  id?: string
  status?: string
  error?: string
  text?: string
  language_code?: string
  audio_duration?: number
  words?: { text: string; start: number; end: number; confidence: number }[]
}

export class AssemblyAIDriver implements STTDriver {
  readonly id = 'assemblyai'
  readonly name = 'AssemblyAI (Universal)'

  transcribe(pcm: Uint8Array, options: STTTranscribeOptions, config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    return transcribeWithKey('AssemblyAI', settings, async () => {
      const began = Date.now()
      const audioUrl = await uploadAudio(settings, pcmToWav(pcm))
      const job = await followJob(settings, await startJob(settings, audioUrl, options))
      return completeResult(
        {
          text: job.text,
          language: job.language_code,
          duration: job.audio_duration,
          parts: job.words,
          isByWord: true,
          segment: ({ text, start, end, confidence }) => ({
            text,
            start: start / 1000,
            end: end / 1000,
            confidence,
          }),
        },
        { pcm, options, began },
      )
    })
  }

  testConnection(config: Partial<STTProviderConfig>, options?: STTTranscribeOptions) {
    return tryWithKey('AssemblyAI', this, config, options)
  }
}

async function uploadAudio(settings: DriverSettings, wav: Buffer<ArrayBuffer>): Promise<string> {
  const response = await upload(settings, wav)
  if (!response.ok) throw await refused(response, '업로드 실패')
  const { upload_url: audioUrl } = await readReply<{ upload_url: string }>(response)
  if (!audioUrl) throw failed('AssemblyAI 업로드 URL 획득 실패').because('error.serverFailed')
  return audioUrl
}

async function startJob(settings: DriverSettings, audioUrl: string, options: STTTranscribeOptions): Promise<string> {
  const language = chosenLanguage(options)
  const terms = termsInHint(options.initialPrompt)
    .filter((term) => term.split(/\s+/).length <= KEY_TERMS.words)
    .slice(0, KEY_TERMS.most)
  const job = {
    audio_url: audioUrl,
    speech_models: [...new Set([settings.model, MODEL_FOR_ALL_LANGUAGES])],
    punctuate: true,
    format_text: true,
    ...(language ? { language_code: language } : { language_detection: true }),
    ...(terms.length > 0 && { keyterms_prompt: terms }),
  }
  const response = await post(settings, '/transcript', 'application/json', JSON.stringify(job), JOB_TIMEOUT_MS)
  if (!response.ok) throw await refused(response, '전사 요청 실패')
  const { id, error } = await readReply<Job>(response)
  if (!id) throw jobFailed(error, '응답에 작업 ID가 없습니다.')
  return String(id)
}

/** A refused poll costs one attempt; one that fails outright ends the transcription. */
async function followJob({ baseUrl, apiKey }: DriverSettings, id: string): Promise<Job> {
  let job: Job = {}
  for (let poll = 0; poll < POLLS && job.status !== 'completed' && job.status !== 'error'; poll++) {
    await delay(POLL_INTERVAL_MS)
    const response = await patientFetch(`${baseUrl}/transcript/${encodeURIComponent(id)}`, {
      headers: { Authorization: apiKey },
      signal: AbortSignal.timeout(POLL_TIMEOUT_MS),
    })
    if (response.ok) job = await readReply<Job>(response)
    else await response.body?.cancel()
  }
  // So it answers when it is to find the language and nobody speaks.
  if (job.status === 'error' && /no spoken audio/i.test(String(job.error))) return { text: '' }
  if (job.status !== 'completed') throw jobFailed(job.error, 'AssemblyAI 처리 타임아웃')
  return job
}

function upload(settings: DriverSettings, wav: Buffer<ArrayBuffer>) {
  return post(settings, '/upload', 'application/octet-stream', bufferToBody(wav), UPLOAD_TIMEOUT_MS)
}

function post({ baseUrl, apiKey }: DriverSettings, path: string, type: string, body: BodyInit, timeoutMs: number) {
  return patientFetch(baseUrl + path, {
    method: 'POST',
    headers: { Authorization: apiKey, 'Content-Type': type },
    body,
    signal: AbortSignal.timeout(timeoutMs),
  })
}

async function refused(response: Response, step: string): Promise<VyraError> {
  const { status } = response
  const words = await failureMessage(response, `HTTP ${status}`, (body) => (body as { error?: unknown } | null)?.error)
  return refusal(ErrorCode.STTTranscriptionFailed, `AssemblyAI ${step} (${status}): ${words}`, status, words)
}

/** With the service's own words, where it has some. */
function jobFailed(words: string | undefined, otherwise: string): VyraError {
  const error = failed(`AssemblyAI 전사 실패: ${words || otherwise}`)
  return words ? error.because('error.speechRefused', { reason: words }) : error.because('error.serverFailed')
}
