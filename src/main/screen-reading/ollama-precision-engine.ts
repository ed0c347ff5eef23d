import { readFile } from 'node:fs/promises'
import type { RequestInit, Response } from 'undici'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { isOnThisMachine } from '../../shared/loopback.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { getOllamaServerUrl } from '../language/local-model-server.ts'
import { pullOllamaModel } from '../language/ollama-pull.ts'
import { patientFetch } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { recognitionFailure } from './recognition-failure.ts'
import type { PrecisionOcrPort } from './screen-ocr-ports.ts'

const log = getLogger('OllamaPrecisionOcr')

const MODEL = 'glm-ocr:latest'
const MODEL_LIST_TIMEOUT_MS = 10_000
const GENERATE_TIMEOUT_MS = 120_000
const MIN_OUTPUT_TOKENS = 256
const MAX_OUTPUT_TOKENS = 4096

interface PrecisionEngineOptions {
  serverUrl?: string
  model?: string
  ensureRunning?: () => Promise<unknown>
  readImage?: (path: string) => Promise<Buffer>
}

/** Reads a picture once more with a vision model of the local model server, which it downloads at the first use. */
export function createOllamaPrecisionOcrEngine({
  serverUrl = getOllamaServerUrl(),
  model = MODEL,
  ensureRunning = () => getLocalLLMService().ensureRunning(),
  readImage = (path) => readFile(path),
}: PrecisionEngineOptions = {}): PrecisionOcrPort {
  const baseUrl = serverUrl.replace(/\/$/, '')

  async function request(path: string, timeoutMs: number, signal: AbortSignal, body?: object): Promise<Response> {
    const init: RequestInit = {
      signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
      // A redirect could take the picture off this machine.
      redirect: 'error',
    }
    if (body) {
      init.method = 'POST'
      init.headers = { 'content-type': 'application/json' }
      init.body = JSON.stringify(body)
    }
    try {
      return await patientFetch(`${baseUrl}${path}`, init)
    } catch (thrown) {
      const isLate = thrown instanceof Error && thrown.name === 'TimeoutError'
      throw modelFailure(`Local precision OCR request failed: ${causeOf(thrown)}`).because(
        isLate ? 'error.modelSlow' : 'error.modelServerOff',
      )
    }
  }

  async function hasModel(signal: AbortSignal): Promise<boolean> {
    const response = await request('/api/tags', MODEL_LIST_TIMEOUT_MS, signal)
    const list: unknown = response.ok ? await response.json() : undefined
    if (!isRecord(list) || !Array.isArray(list.models)) return false
    return list.models.some((entry) => isRecord(entry) && entry.name === model)
  }

  async function download(signal: AbortSignal): Promise<void> {
    log.info(`GLM-OCR 모델 다운로드 시작: ${model}`)
    try {
      await pullOllamaModel(`${baseUrl}/api/pull`, model, signal, () => {})
    } catch (thrown) {
      throw errorFrom(thrown, ErrorCode.ScreenOcrUnavailable, 'GLM-OCR download failed')
    }
    log.info('GLM-OCR 모델 다운로드 완료')
  }

  async function read(image: Buffer, maxOutputTokens: number, signal: AbortSignal): Promise<string> {
    const response = await request('/api/generate', GENERATE_TIMEOUT_MS, signal, {
      model,
      prompt: 'Text Recognition:',
      images: [image.toString('base64')],
      stream: false,
      keep_alive: '2m',
      options: {
        temperature: 0,
        num_ctx: 8192,
        num_predict: Math.min(MAX_OUTPUT_TOKENS, Math.max(MIN_OUTPUT_TOKENS, Math.trunc(maxOutputTokens))),
      },
    })
    if (!response.ok) throw modelFailure(`GLM-OCR returned HTTP ${response.status}`)
    const answer: unknown = await response.json()
    // Stopped by its output limit, a reading misses its end without saying so.
    const isWhole = isRecord(answer) && answer.done === true && answer.done_reason === 'stop'
    if (!isWhole || typeof answer.response !== 'string') {
      throw modelFailure('GLM-OCR returned an incomplete or truncated result')
    }
    if (!answer.response.trim()) throw modelFailure('GLM-OCR returned empty text')
    return answer.response
  }

  return {
    async recognize({ imagePath, signal, maxOutputTokens }) {
      if (!isOnThisMachine(baseUrl)) {
        const message = 'Precision OCR requires a loopback Ollama server so screenshots stay on this PC'
        throw new VyraError(ErrorCode.ScreenOcrUnavailable, message).because('screenOcr.errorPrecisionElsewhere')
      }
      try {
        await ensureRunning()
        if (!(await hasModel(signal))) await download(signal)
        return await read(await readImage(imagePath), maxOutputTokens, signal)
      } catch (thrown) {
        if (thrown instanceof VyraError) throw thrown
        throw modelFailure(`Precision OCR failed: ${causeOf(thrown)}`)
      }
    },
  }
}

const modelFailure = (message: string) => recognitionFailure(message).because('error.modelFailed')
