import { setTimeout as delay } from 'node:timers/promises'
import type { BodyInit } from 'undici'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import type { STTProviderConfig, STTTranscribeOptions } from '../../../shared/speech/types.ts'
import { bufferToBody, createProbeWav, pcmToWav } from '../../audio/wav.ts'
import { patientFetch } from '../../system/http-client.ts'
import {
  chosenLanguage,
  completeResult,
  type DriverSettings,
  measureConnection,
  readReply,
  readSettings,
  reasonOfStatus,
  type STTDriver,
  TEST_TIMEOUT_MS,
  transcribeWithKey,
} from './driver.ts'

const UPLOAD_TIMEOUT_MS = 20_000
const JOB_TIMEOUT_MS = 15_000
const POLL_TIMEOUT_MS = 10_000
const POLL_INTERVAL_MS = 600
const POLLS = 30
const WORD_BOOST_LIMIT = 100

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
  readonly name = 'AssemblyAI (Universal-2)'

  transcribe(pcm: Uint8Array, options: STTTranscribeOptions, config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    return transcribeWithKey('AssemblyAI', settings, async () => {
      const began = Date.now()
      const audioUrl = await uploadAudio(settings, pcmToWav(pcm))
      const job = await followJob(settings, await startJob(settings, audioUrl, options))
      return completeResult(
        job,
        {
          text: job.text,
          language: job.language_code,
          duration: job.audio_duration,
          parts: job.words,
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

  async testConnection(config: Partial<STTProviderConfig>) {
    const settings = readSettings(this.id, config)
    if (!settings.apiKey) return { success: false, latencyMs: 0, message: 'AssemblyAI API Key를 입력해주세요.' }
    return measureConnection(settings.apiKey, () => upload(settings, createProbeWav(300), TEST_TIMEOUT_MS), {
      success: (latencyMs) => `연결 성공 (지연 시간: ${latencyMs}ms, 모델: ${config.modelId || 'best'})`,
      failure: async (response) => `연결 실패 (HTTP ${response.status}): ${await response.text()}`,
    })
  }
}

async function uploadAudio(settings: DriverSettings, wav: Buffer<ArrayBuffer>): Promise<string> {
  const response = await upload(settings, wav, UPLOAD_TIMEOUT_MS)
  if (!response.ok)
    throw failed(`AssemblyAI 업로드 실패 (${response.status}): ${await response.text()}`, response.status)
  const { upload_url: audioUrl } = await readReply<{ upload_url: string }>(response)
  if (!audioUrl) throw failed('AssemblyAI 업로드 URL 획득 실패')
  return audioUrl
}

async function startJob(settings: DriverSettings, audioUrl: string, options: STTTranscribeOptions): Promise<string> {
  const language = chosenLanguage(options)
  const words = options.initialPrompt?.split(/\s+/).filter(Boolean).slice(0, WORD_BOOST_LIMIT)
  const job = {
    audio_url: audioUrl,
    speech_model: settings.model,
    punctuate: true,
    format_text: true,
    ...(language ? { language_code: language } : { language_detection: true }),
    ...(words?.length && { word_boost: words }),
  }
  const response = await post(settings, '/transcript', 'application/json', JSON.stringify(job), JOB_TIMEOUT_MS)
  if (!response.ok)
    throw failed(`AssemblyAI 전사 요청 실패 (${response.status}): ${await response.text()}`, response.status)
  const { id, error } = await readReply<Job>(response)
  if (!id) throw failed(`AssemblyAI 전사 실패: ${error || '응답에 작업 ID가 없습니다.'}`)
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
  if (job.status !== 'completed') throw failed(`AssemblyAI 전사 실패: ${job.error || 'AssemblyAI 처리 타임아웃'}`)
  return job
}

function upload(settings: DriverSettings, wav: Buffer<ArrayBuffer>, timeoutMs: number) {
  return post(settings, '/upload', 'application/octet-stream', bufferToBody(wav), timeoutMs)
}

function post({ baseUrl, apiKey }: DriverSettings, path: string, type: string, body: BodyInit, timeoutMs: number) {
  return patientFetch(baseUrl + path, {
    method: 'POST',
    headers: { Authorization: apiKey, 'Content-Type': type },
    body,
    signal: AbortSignal.timeout(timeoutMs),
  })
}

function failed(message: string, status = 500): VyraError {
  return new VyraError(ErrorCode.STTTranscriptionFailed, message).because(reasonOfStatus(status))
}
