import { randomUUID } from 'node:crypto'
import type { Response } from 'undici'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { STTTranscribeOptions, TranscriptionResult } from '../../shared/speech/types.ts'
import { transcriptionTimeoutMs } from '../audio/wav.ts'
import { configGet } from '../settings/config-service.ts'
import { engineFetch } from './engine-key.ts'
import { spokenLanguages } from './spoken-languages.ts'

/** For a load or an unload, and the least that a final transcription gets. */
const SIDECAR_REQUEST_TIMEOUT_MS = 120_000
const SIDECAR_TRANSCRIBE_MS_PER_AUDIO_SECOND = 3_000
const SIDECAR_PARTIAL_TIMEOUT_MS = 15_000

/** The engine holds one model in each. */
export type ModelSlot = 'primary' | 'aux'

export function postToEngine(
  baseUrl: string,
  path: string,
  body: Record<string, unknown> | undefined,
  signal: AbortSignal,
): Promise<Response> {
  return engineFetch(baseUrl + path, {
    method: 'POST',
    signal,
    ...(body && { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  })
}

export interface EngineOptions extends STTTranscribeOptions {
  /** Ends a preview that nobody will see any more. */
  signal?: AbortSignal
}

/** Answers the id that the engine says it has loaded. */
export async function requestLoad(baseUrl: string, modelId: string, slot: ModelSlot): Promise<string | undefined> {
  const signal = AbortSignal.timeout(SIDECAR_REQUEST_TIMEOUT_MS)
  const reply = await postToEngine(baseUrl, '/load', { model_id: modelId, slot }, signal)
  if (!reply.ok) {
    const body = await reply.text()
    const failure = new VyraError(ErrorCode.STTModelLoadFailed, `모델 로딩 실패 (HTTP ${reply.status}): ${body}`)
    if (/"reason":"memory"/.test(body)) failure.because('zared.error.modelTooLarge')
    if (/"reason":"damaged"/.test(body)) failure.because('zared.error.modelMissing')
    throw failure
  }
  return ((await reply.json()) as { model_id?: string }).model_id
}

/** Answers null, or the status with which the engine refused. */
export async function requestUnload(baseUrl: string, slot: ModelSlot): Promise<number | null> {
  const reply = await postToEngine(baseUrl, '/unload', { slot }, AbortSignal.timeout(SIDECAR_REQUEST_TIMEOUT_MS))
  await reply.body?.cancel()
  return reply.ok ? null : reply.status
}

export function requestTranscription(baseUrl: string, pcm: Uint8Array, options: EngineOptions): Promise<Response> {
  const { partial = false, initialPrompt, modelId } = options
  const fields: [name: string, value: string][] = [
    ['language', options.language ?? configGet('sttLanguage')],
    ['languages', spokenLanguages().join(',')],
    ['vad_filter', String(options.vadFilter ?? !partial)],
    ['partial', String(partial)],
  ]
  // Whisper writes on as the hint is written: after a list it puts commas between the words of a sentence.
  if (initialPrompt) fields.push(['initial_prompt', initialPrompt.replaceAll(', ', ' ')])
  if (options.listensLonger) fields.push(['listen_longer', 'true'])
  if (modelId) fields.push(['model_id', modelId])
  const limits = { floorMs: SIDECAR_REQUEST_TIMEOUT_MS, perAudioSecondMs: SIDECAR_TRANSCRIBE_MS_PER_AUDIO_SECOND }
  const timeout = AbortSignal.timeout(partial ? SIDECAR_PARTIAL_TIMEOUT_MS : transcriptionTimeoutMs(pcm.length, limits))
  return engineFetch(`${baseUrl}/transcribe`, {
    method: 'POST',
    signal: options.signal ? AbortSignal.any([timeout, options.signal]) : timeout,
    ...audioForm(pcm, fields),
  })
}

export async function readTranscription(reply: Response, began: number): Promise<TranscriptionResult> {
  const { text, segments, language, duration } = (await reply.json()) as {
    text: string
    language: string
    duration: number
    segments?: { text: string; start: number; end: number; avg_logprob: number }[]
  }
  if (typeof text !== 'string') {
    throw new VyraError(ErrorCode.STTTranscriptionFailed, '전사 실패: the engine answered without a text')
  }
  return {
    text,
    segments: (segments ?? []).map((segment) => ({
      text: segment.text,
      start: segment.start,
      end: segment.end,
      confidence: Math.exp(segment.avg_logprob),
    })),
    language,
    duration,
    processingTime: Date.now() - began,
  }
}

/**
 * The audio goes out straight from the recording's memory. The ready-made form classes copy it
 * first, which costs seconds and hundreds of megabytes for an hour of speech.
 */
function audioForm(pcm: Uint8Array, fields: [name: string, value: string][]) {
  const boundary = `----vyra-${randomUUID()}`
  const open = (disposition: string) => `--${boundary}\r\nContent-Disposition: form-data; ${disposition}\r\n`
  const head = Buffer.from(
    `${open('name="audio"; filename="audio.pcm"')}Content-Type: application/octet-stream\r\n\r\n`,
  )
  const tail = Buffer.from(
    `\r\n${fields.map(([name, value]) => `${open(`name="${name}"`)}\r\n${value}\r\n`).join('')}--${boundary}--\r\n`,
  )
  return {
    headers: {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(head.length + pcm.length + tail.length),
    },
    body: inSlices([head, pcm, tail]),
    duplex: 'half' as const,
  }
}

const SLICE_BYTES = 262_144

async function* inSlices(buffers: Uint8Array[]): AsyncGenerator<Uint8Array> {
  for (const buffer of buffers) {
    for (let offset = 0; offset < buffer.length; offset += SLICE_BYTES) {
      yield buffer.subarray(offset, offset + SLICE_BYTES)
    }
  }
}
