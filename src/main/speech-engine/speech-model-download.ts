import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import type { Response } from 'undici'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import type { ModelDownloadProgress } from '../../shared/speech/types.ts'
import { getLogger } from '../system/logger.ts'
import { engineFetch } from './engine-key.ts'
import type { SidecarSupervisor } from './sidecar-supervisor.ts'
import { postToEngine } from './speech-engine-client.ts'
import { isModelOnDisk } from './speech-models.ts'

const START_TIMEOUT_MS = 10_000
const STATUS_INTERVAL_MS = 500
const STATUS_TIMEOUT_MS = 3_000
const CANCEL_TIMEOUT_MS = 3_000
const FAILED_READS_IN_A_ROW = 5
/** How often a download goes on in an engine that had to be started again. */
const RESTARTS = 3

interface DownloadStatus {
  status?: string
  percent?: number
  downloaded_bytes?: number
  total_bytes?: number
  bytes_per_second?: number
  message?: string
}

const log = getLogger('LocalSTTService')

/**
 * Has the engine fetch models, one after another: its status names no model, so two downloads at
 * once couldn't be told apart. Callers that want the same model share one download.
 */
export class SpeechModelDownloads {
  readonly #supervisor: SidecarSupervisor
  readonly #onProgress: (progress: ModelDownloadProgress) => void
  readonly #closing = new AbortController()
  readonly #running = new Map<string, Promise<void>>()
  readonly #inTurn = createQueue()
  #cancelling = new AbortController()
  /** A download is gone with the engine that ran it; the next engine only says that it runs none. */
  #engineExits = 0

  constructor(supervisor: SidecarSupervisor, onProgress: (progress: ModelDownloadProgress) => void) {
    this.#supervisor = supervisor
    this.#onProgress = onProgress
    supervisor.on('exit', () => this.#engineExits++)
  }

  download(modelId: string): Promise<void> {
    const { signal } = this.#cancelling
    let download = this.#running.get(modelId)
    if (!download) {
      download = this.#inTurn(() => this.#fetch(modelId, signal)).finally(() => this.#running.delete(modelId))
      this.#running.set(modelId, download)
    }
    return download
  }

  async cancel(): Promise<void> {
    this.#cancelling.abort()
    this.#cancelling = new AbortController()
    await this.#cancelInEngine()
  }

  close(): void {
    this.#closing.abort()
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted
  }

  async #cancelInEngine(): Promise<void> {
    try {
      const signal = AbortSignal.timeout(CANCEL_TIMEOUT_MS)
      const reply = await postToEngine(this.#supervisor.baseUrl, '/download/cancel', undefined, signal)
      await reply.body?.cancel()
    } catch {
      // Without an engine there is no download either.
    }
  }

  async #fetch(modelId: string, cancelling: AbortSignal): Promise<void> {
    for (let restarts = 0; ; restarts++) {
      const baseUrl = await this.#engine(modelId, cancelling)
      const engineExits = this.#engineExits
      try {
        await this.#fetchFrom(baseUrl, modelId, cancelling)
        return
      } catch (thrown) {
        if (thrown instanceof VyraError && thrown.code === ErrorCode.STTModelDownloadCancelled) throw thrown
        await this.#supervisor.noticeExit()
        if (engineExits === this.#engineExits || restarts === RESTARTS) throw thrown
        log.warn(`The speech engine ended during the download of ${modelId}: ${causeOf(thrown)}`)
      }
    }
  }

  /** The engine may have to be installed first, and nobody who cancels wants to wait for that. */
  async #engine(modelId: string, cancelling: AbortSignal): Promise<string> {
    const end = AbortSignal.any([cancelling, this.#closing.signal])
    if (!end.aborted) await Promise.race([this.#supervisor.ready(), once(end, 'abort')])
    if (this.#isClosed) throw cancelledBecause('모델 다운로드 중 서비스가 종료되었습니다')
    if (cancelling.aborted) throw cancelled(modelId)
    return this.#supervisor.baseUrl
  }

  async #fetchFrom(baseUrl: string, modelId: string, cancelling: AbortSignal): Promise<void> {
    for (;;) {
      const reply = await this.#request(START_TIMEOUT_MS, (signal) =>
        postToEngine(baseUrl, '/download', { model_id: modelId }, signal),
      )
      if (reply.ok) {
        const { status } = (await reply.json()) as DownloadStatus
        if (this.#isClosed) throw cancelled(modelId)
        if (status === 'done') {
          this.#onProgress({ modelId, percent: 100, downloadedBytes: 0, totalBytes: 0, bytesPerSecond: 0 })
          return
        }
      } else if (reply.status === 409) {
        log.info(`모델 다운로드 이미 진행 중 — 폴링에 합류: ${modelId}`)
        await reply.body?.cancel()
      } else {
        throw failed(`다운로드 시작 실패 (HTTP ${reply.status}): ${await reply.text()}`)
      }
      // The cancellation may have reached the engine before the download that it was meant for.
      if (cancelling.aborted) await this.#cancelInEngine()
      await this.#follow(baseUrl, modelId)
      // The download that was joined may have been another model's.
      if (reply.ok || isModelOnDisk(modelId)) break
    }
    log.info(`모델 다운로드 완료: ${modelId}`)
  }

  async #follow(baseUrl: string, modelId: string): Promise<void> {
    const engineExits = this.#engineExits
    let failedReads = 0
    for (;;) {
      await delay(STATUS_INTERVAL_MS, undefined, { signal: this.#closing.signal }).catch(() => {})
      if (this.#isClosed) throw cancelled(modelId)
      if (engineExits !== this.#engineExits) throw failed('모델 다운로드 실패: the speech engine ended')
      let progress: DownloadStatus
      try {
        const reply = await this.#request(STATUS_TIMEOUT_MS, (signal) =>
          engineFetch(`${baseUrl}/download/status`, { signal }),
        )
        if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
        progress = (await reply.json()) as DownloadStatus
        failedReads = 0
      } catch (thrown) {
        if (this.#isClosed) throw cancelled(modelId)
        if (++failedReads < FAILED_READS_IN_A_ROW) continue
        throw errorFrom(thrown, ErrorCode.STTModelDownloadFailed, '다운로드 상태 조회 실패')
      }
      if (this.#isClosed) throw cancelled(modelId)
      this.#onProgress({
        modelId,
        percent: progress.percent ?? 0,
        downloadedBytes: progress.downloaded_bytes ?? 0,
        totalBytes: progress.total_bytes ?? 0,
        bytesPerSecond: progress.bytes_per_second ?? 0,
      })
      if (progress.status === 'done') return
      if (progress.status === 'cancelled') throw cancelled(modelId)
      if (progress.status === 'error') {
        const failure = failed(`모델 다운로드 실패: ${progress.message || 'unknown'}`)
        throw /no space left/i.test(failure.message) ? failure.because('error.diskFull') : failure
      }
    }
  }

  async #request(timeoutMs: number, send: (signal: AbortSignal) => Promise<Response>): Promise<Response> {
    try {
      return await send(AbortSignal.any([this.#closing.signal, AbortSignal.timeout(timeoutMs)]))
    } catch (thrown) {
      if (this.#isClosed) throw cancelledBecause('LocalSTTService가 dispose되었습니다')
      throw errorFrom(thrown, ErrorCode.STTModelDownloadFailed, '다운로드 요청 실패')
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
