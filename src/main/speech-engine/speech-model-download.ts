import { setTimeout as delay } from 'node:timers/promises'
import type { Response } from 'undici'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type { ModelDownloadProgress } from '../../shared/speech/types.ts'
import { patientFetch } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { postToEngine } from './speech-engine-client.ts'
import { isModelOnDisk } from './speech-models.ts'

const START_TIMEOUT_MS = 10_000
const STATUS_INTERVAL_MS = 500
const STATUS_TIMEOUT_MS = 3_000
const CANCEL_TIMEOUT_MS = 3_000
const FAILED_READS_IN_A_ROW = 5

interface DownloadStatus {
  status?: string
  percent?: number
  downloaded_bytes?: number
  total_bytes?: number
  bytes_per_second?: number
  message?: string
}

interface DownloadPorts {
  /** Starts the engine when needed. */
  engine(): Promise<string>
  /** Where the engine is or would be. */
  baseUrl(): string
  onProgress(progress: ModelDownloadProgress): void
}

const log = getLogger('LocalSTTService')

/**
 * Has the engine fetch models, one after another: its status names no model, so two downloads at
 * once couldn't be told apart. Callers that want the same model share one download.
 */
export class SpeechModelDownloads {
  readonly #ports: DownloadPorts
  readonly #closing = new AbortController()
  readonly #running = new Map<string, Promise<void>>()
  #last: Promise<unknown> = Promise.resolve()
  #cancellations = 0

  constructor(ports: DownloadPorts) {
    this.#ports = ports
  }

  download(modelId: string): Promise<void> {
    let download = this.#running.get(modelId)
    if (!download) {
      const last = this.#last
      const cancellations = this.#cancellations
      const cancelledMeanwhile = () => this.#isClosed || this.#cancellations !== cancellations
      download = last
        .then(() => {
          if (cancelledMeanwhile()) throw cancelled(modelId)
          return this.#fetch(modelId)
        })
        .finally(() => this.#running.delete(modelId))
      this.#running.set(modelId, download)
      this.#last = download.catch(() => {})
    }
    return download
  }

  async cancel(): Promise<void> {
    this.#cancellations++
    try {
      const signal = AbortSignal.timeout(CANCEL_TIMEOUT_MS)
      const reply = await postToEngine(this.#ports.baseUrl(), '/download/cancel', undefined, signal)
      await reply.body?.cancel()
    } catch {
      // Without an engine there is no download either.
    }
  }

  close(): void {
    this.#closing.abort()
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted
  }

  async #fetch(modelId: string): Promise<void> {
    const baseUrl = await this.#ports.engine()
    if (this.#isClosed) throw cancelledBecause('모델 다운로드 중 서비스가 종료되었습니다')
    for (;;) {
      const reply = await this.#request(START_TIMEOUT_MS, (signal) =>
        postToEngine(baseUrl, '/download', { model_id: modelId }, signal),
      )
      if (reply.ok) {
        const { status } = (await reply.json()) as DownloadStatus
        if (this.#isClosed) throw cancelled(modelId)
        if (status === 'done') {
          this.#ports.onProgress({ modelId, percent: 100, downloadedBytes: 0, totalBytes: 0, bytesPerSecond: 0 })
          return
        }
      } else if (reply.status === 409) {
        log.info(`모델 다운로드 이미 진행 중 — 폴링에 합류: ${modelId}`)
        await reply.body?.cancel()
      } else {
        throw failed(`다운로드 시작 실패 (HTTP ${reply.status}): ${await reply.text()}`)
      }
      await this.#follow(baseUrl, modelId)
      // The download that was joined may have been another model's.
      if (reply.ok || isModelOnDisk(modelId)) break
    }
    log.info(`모델 다운로드 완료: ${modelId}`)
  }

  async #follow(baseUrl: string, modelId: string): Promise<void> {
    let failedReads = 0
    for (;;) {
      await delay(STATUS_INTERVAL_MS, undefined, { signal: this.#closing.signal }).catch(() => {})
      if (this.#isClosed) throw cancelled(modelId)
      let progress: DownloadStatus
      try {
        const reply = await this.#request(STATUS_TIMEOUT_MS, (signal) =>
          patientFetch(`${baseUrl}/download/status`, { signal }),
        )
        if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
        progress = (await reply.json()) as DownloadStatus
        failedReads = 0
      } catch (thrown) {
        if (this.#isClosed) throw cancelled(modelId)
        if (++failedReads < FAILED_READS_IN_A_ROW) continue
        throw failed(`다운로드 상태 조회 실패: ${causeOf(thrown)}`)
      }
      if (this.#isClosed) throw cancelled(modelId)
      this.#ports.onProgress({
        modelId,
        percent: progress.percent ?? 0,
        downloadedBytes: progress.downloaded_bytes ?? 0,
        totalBytes: progress.total_bytes ?? 0,
        bytesPerSecond: progress.bytes_per_second ?? 0,
      })
      if (progress.status === 'done') return
      if (progress.status === 'cancelled') throw cancelled(modelId)
      if (progress.status === 'error') throw failed(`모델 다운로드 실패: ${progress.message || 'unknown'}`)
    }
  }

  async #request(timeoutMs: number, send: (signal: AbortSignal) => Promise<Response>): Promise<Response> {
    try {
      return await send(AbortSignal.any([this.#closing.signal, AbortSignal.timeout(timeoutMs)]))
    } catch (thrown) {
      if (this.#isClosed) throw cancelledBecause('LocalSTTService가 dispose되었습니다')
      throw failed(`다운로드 요청 실패: ${causeOf(thrown)}`)
    }
  }
}

function cancelled(modelId: string): VyraError {
  return cancelledBecause(`모델 다운로드 취소: ${modelId}`)
}

function cancelledBecause(message: string): VyraError {
  return new VyraError(ErrorCode.STTModelDownloadCancelled, message)
}

function failed(message: string): VyraError {
  return new VyraError(ErrorCode.STTModelDownloadFailed, message)
}
