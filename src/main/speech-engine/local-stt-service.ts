import { EventEmitter } from 'node:events'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type {
  ModelDownloadProgress,
  RuntimeProgressEvent,
  STTStatus,
  STTTranscribeOptions,
  TranscriptionResult,
  WhisperModelInfo,
} from '../../shared/speech/types.ts'
import { getRuntimeFileHolders } from '../runtime/runtime-file-holders.ts'
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { isSidecarLaunchAvailableOffline } from './sidecar-launch.ts'
import { SidecarSupervisor } from './sidecar-supervisor.ts'
import {
  type ModelSlot,
  readTranscription,
  requestLoad,
  requestTranscription,
  requestUnload,
} from './speech-engine-client.ts'
import { SpeechModelDownloads } from './speech-model-download.ts'
import { isModelOnDisk, MODEL_CATALOG } from './speech-models.ts'

/** A loaded model takes gigabytes, so an unused one is given back. */
const IDLE_MODEL_UNLOAD_MS = 900_000

type LocalSTTState = 'uninitialized' | 'loading' | 'ready' | 'transcribing' | 'error'

const ENGINE_STATES: Record<LocalSTTState, STTStatus['engineState']> = {
  uninitialized: 'not-installed',
  loading: 'loading',
  ready: 'ready',
  transcribing: 'processing',
  error: 'error',
}

interface LocalSTTEvents {
  'model-loaded': [{ model: WhisperModelInfo; loadTimeMs: number }]
  'transcription-delta': [{ text: string; isFinal: true }]
  'transcription-complete': [{ result: TranscriptionResult }]
  'download-progress': [ModelDownloadProgress]
  'runtime-progress': [RuntimeProgressEvent]
  error: [{ error: unknown }]
}

const log = getLogger('LocalSTTService')

/** The program's one client of the local speech engine: it keeps the models loaded and transcribes with them. */
export class LocalSTTService extends EventEmitter<LocalSTTEvents> {
  readonly #supervisor: SidecarSupervisor
  readonly #downloads: SpeechModelDownloads
  #state: LocalSTTState = 'uninitialized'
  #primaryModel: string | null = null
  #primaryReady = false
  #auxModel: string | null = null
  #load: { modelId: string; done: Promise<void> } | null = null
  /** A load that overtook an unload would lose its model again. */
  #unloading: Promise<void> = Promise.resolve()
  #finalsRunning = 0
  /** Tells a load whether the engine that it loaded into still runs. */
  #engineExits = 0
  #disposed = false
  #errorReported = false
  #idleTimer: NodeJS.Timeout | undefined
  readonly #unregisterHolder: () => void

  constructor(supervisor: SidecarSupervisor = new SidecarSupervisor()) {
    super()
    this.#supervisor = supervisor
    this.on('error', () => {})
    this.#downloads = new SpeechModelDownloads({
      engine: () => supervisor.ready(),
      baseUrl: () => supervisor.baseUrl,
      onProgress: (progress) => this.emit('download-progress', progress),
    })
    supervisor.on('exit', () => this.#onEngineExit())
    supervisor.on('crashed', (crash) => this.#onEngineCrash(crash))
    supervisor.on('gave-up', ({ error }) => {
      if (this.#disposed) return
      this.#setState('error')
      this.#report(error)
    })
    const provisioner = getRuntimeProvisioner()
    provisioner.on('progress', (progress) => this.emit('runtime-progress', progress))
    this.#unregisterHolder = getRuntimeFileHolders().register(provisioner.componentDir('sidecar'), {
      name: 'LocalSTTService',
      release: () => this.#releaseEngineFiles(),
    })
  }

  get state(): LocalSTTState {
    return this.#state
  }

  get currentModelId(): string | null {
    return this.#primaryModel
  }

  get sidecarBaseUrl(): string | null {
    return this.#supervisor.isHealthy ? this.#supervisor.baseUrl : null
  }

  async initialize(modelId: string = configGet('sttModelId')): Promise<void> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.STTSidecarSpawnFailed, 'LocalSTTService가 이미 dispose되었습니다')
    }
    const isUsable = this.#state === 'ready' || this.#state === 'transcribing'
    if (this.#primaryReady && isUsable && modelId === this.#primaryModel) {
      log.debug(`모델 ${modelId}이 이미 로딩되어 있습니다`)
      return
    }
    if (this.#load?.modelId !== modelId) this.#track(modelId, this.#loadPrimary(modelId))
    await this.#load?.done
  }

  async transcribe(pcm: Uint8Array, options: STTTranscribeOptions = {}): Promise<TranscriptionResult> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.STTTranscriptionFailed, 'LocalSTTService가 이미 dispose되었습니다')
    }
    if (!pcm.length) throw new VyraError(ErrorCode.STTNoAudioData, '오디오 데이터가 비어있습니다')
    if (!this.#primaryReady) {
      if (options.requireInstalled) this.#requireInstalled()
      await this.#load?.done
      if (!this.#primaryReady) await this.initialize()
      if (!this.#primaryReady) {
        throw new VyraError(ErrorCode.STTSidecarCommunicationFailed, 'STT 모델이 준비되지 않았습니다')
      }
    }
    return this.#send(pcm, options)
  }

  /** A preview of a running recording. It never fails and never loads a model: an empty text means none. */
  async transcribePartial(pcm: Uint8Array, options: STTTranscribeOptions = {}): Promise<string> {
    if (this.#disposed || !this.#primaryReady || !pcm.length || !this.#supervisor.isHealthy) return ''
    try {
      return (await this.#send(pcm, { ...options, partial: true })).text
    } catch (thrown) {
      log.debug(`부분 전사 실패(무시): ${causeOf(thrown)}`)
      return ''
    }
  }

  async warmUp(): Promise<boolean> {
    if (this.#disposed) return false
    if (this.#state === 'ready' && this.#primaryModel) return true
    const modelId = configGet('sttModelId')
    if (!modelId) {
      log.info('STT 워밍업 생략: 모델이 선택되지 않았습니다')
      return false
    }
    if (!isModelOnDisk(modelId)) {
      log.info(`STT 워밍업 생략: 모델 미설치 (${modelId})`)
      return false
    }
    try {
      await this.initialize(modelId)
      return true
    } catch (thrown) {
      log.warn(`STT 워밍업 실패: ${causeOf(thrown)}`)
      return false
    }
  }

  isModelInstalled(modelId: string): boolean {
    return Boolean(modelId) && (modelId === this.#primaryModel || isModelOnDisk(modelId))
  }

  getModels(): WhisperModelInfo[] {
    return MODEL_CATALOG.map((model) => ({ ...model, downloaded: this.isModelInstalled(model.id) }))
  }

  /** Starts the engine without any model. */
  ensureSidecar(): Promise<string> {
    return this.#supervisor.ready()
  }

  /** Keeps a second model beside the primary one, for live captions. */
  async ensureAuxModel(modelId: string): Promise<void> {
    await this.#supervisor.ready()
    if (modelId === this.#primaryModel || modelId === this.#auxModel) return
    await this.#loadModel(modelId, 'aux')
    this.#auxModel = modelId
  }

  async releaseAuxModel(): Promise<void> {
    const modelId = this.#auxModel
    if (!modelId || !this.#supervisor.isHealthy) return
    try {
      const status = await requestUnload(this.#supervisor.baseUrl, 'aux')
      if (status === null) {
        if (this.#auxModel === modelId) this.#auxModel = null
        log.info(`보조 STT 모델 언로드: ${modelId}`)
      } else {
        log.warn(`보조 STT 모델 언로드 실패 (HTTP ${status})`)
      }
    } catch (thrown) {
      log.warn(`보조 STT 모델 언로드 실패: ${causeOf(thrown)}`)
    }
  }

  /** Gives the model's memory back; while it is in use, its idle time decides instead. */
  async releasePrimaryModel(): Promise<void> {
    clearTimeout(this.#idleTimer)
    if (this.#disposed || (!this.#primaryModel && !this.#primaryReady)) return
    if (this.#finalsRunning > 0 || this.#load) {
      this.#armIdleTimer()
      return
    }
    const modelId = this.#primaryModel
    this.#primaryModel = null
    this.#primaryReady = false
    this.#setState('uninitialized')
    if (!this.#supervisor.isHealthy) return
    const unloading = requestUnload(this.#supervisor.baseUrl, 'primary').then(
      (status) => {
        if (status === null) log.info(`기본 STT 모델 언로드: ${modelId}`)
      },
      (thrown) => log.debug(`기본 STT 모델 언로드 통신 무시: ${causeOf(thrown)}`),
    )
    this.#unloading = unloading
    await unloading
  }

  getStatus(): STTStatus {
    return {
      engineState: ENGINE_STATES[this.#state],
      activeModel: this.#primaryModel,
      engineVersion: null,
      gpuAccelerated: this.#supervisor.gpuAccelerated,
    }
  }

  async downloadModel(modelId: string): Promise<void> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.STTModelDownloadFailed, 'LocalSTTService가 이미 dispose되었습니다')
    }
    await this.#downloads.download(modelId)
  }

  cancelDownload(): Promise<void> {
    return this.#downloads.cancel()
  }

  async dispose(): Promise<void> {
    if (this.#disposed) return
    this.#disposed = true
    log.info('LocalSTTService dispose 시작')
    clearTimeout(this.#idleTimer)
    this.#downloads.close()
    this.#unregisterHolder()
    this.#load = null
    this.#primaryReady = false
    this.#auxModel = null
    await this.#supervisor.dispose()
    this.#setState('uninitialized')
    log.info('LocalSTTService dispose 완료')
  }

  #requireInstalled(): void {
    const modelId = configGet('sttModelId')
    if (!modelId || !isModelOnDisk(modelId)) {
      throw new VyraError(
        ErrorCode.STTModelNotFound,
        `로컬 STT 모델이 설치되어 있지 않습니다: ${modelId || '(미선택)'}`,
      )
    }
    if (!this.#supervisor.isHealthy && !isSidecarLaunchAvailableOffline()) {
      throw new VyraError(ErrorCode.STTEngineNotInstalled, '로컬 음성 엔진이 설치되어 있지 않습니다')
    }
  }

  /** Remembers a load, so that everyone who needs a model waits for it. */
  #track(modelId: string, done: Promise<void>): void {
    const load = { modelId, done }
    this.#load = load
    const forget = () => {
      if (this.#load === load) this.#load = null
    }
    done.then(forget, forget)
  }

  async #loadPrimary(modelId: string): Promise<void> {
    clearTimeout(this.#idleTimer)
    this.#setState('loading')
    this.#errorReported = false
    try {
      await this.#supervisor.ready()
      await this.#unloading
      const engineExits = this.#engineExits
      await this.#loadModel(modelId, 'primary')
      if (engineExits !== this.#engineExits) throw engineGone()
      this.#primaryModel = modelId
      this.#primaryReady = true
      this.#setState(this.#finalsRunning > 0 ? 'transcribing' : 'ready')
      this.#supervisor.markStable()
      this.#armIdleTimer()
      log.info(`STT 초기화 완료: 모델=${modelId}`)
    } catch (thrown) {
      const error =
        thrown instanceof VyraError
          ? thrown
          : new VyraError(ErrorCode.STTModelLoadFailed, `STT 초기화 실패: ${causeOf(thrown)}`)
      this.#setState('error')
      this.#report(error)
      throw error
    }
  }

  async #loadModel(modelId: string, slot: ModelSlot): Promise<void> {
    const began = Date.now()
    log.info(`모델 로딩 시작: ${modelId} (${slot})`)
    const loaded = await requestLoad(this.#supervisor.baseUrl, modelId, slot)
    const loadTimeMs = Date.now() - began
    const model = MODEL_CATALOG.find(({ id }) => id === modelId)
    if (slot === 'primary' && model) this.emit('model-loaded', { model: { ...model, downloaded: true }, loadTimeMs })
    log.info(`모델 로딩 완료: ${loaded}, ${loadTimeMs}ms`)
  }

  async #send(pcm: Uint8Array, options: STTTranscribeOptions): Promise<TranscriptionResult> {
    if (!this.#supervisor.isHealthy) {
      throw engineGone()
    }
    clearTimeout(this.#idleTimer)
    const isFinal = options.partial !== true
    if (isFinal) {
      this.#finalsRunning++
      this.#setState('transcribing')
    }
    try {
      const result = await this.#requestResult(pcm, options, isFinal)
      if (isFinal) {
        this.emit('transcription-delta', { text: result.text, isFinal: true })
        this.emit('transcription-complete', { result })
      }
      return result
    } catch (thrown) {
      if (thrown instanceof VyraError) throw thrown
      const message = causeOf(thrown)
      if (/abort|timeout/i.test(message)) {
        throw new VyraError(ErrorCode.STTTranscriptionTimeout, `전사 타임아웃: ${message}`)
      }
      await this.#supervisor.noticeExit()
      throw new VyraError(ErrorCode.STTTranscriptionFailed, `전사 실패: ${message}`)
    } finally {
      if (isFinal) this.#finalsRunning--
      // A crash or a reload may have set another state meanwhile, which says more.
      if (this.#finalsRunning === 0 && this.#state === 'transcribing') this.#setState('ready')
      this.#armIdleTimer()
    }
  }

  async #requestResult(pcm: Uint8Array, options: STTTranscribeOptions, isFinal: boolean): Promise<TranscriptionResult> {
    const { modelId } = options
    for (let mayReload = modelId !== undefined; ; mayReload = false) {
      const began = Date.now()
      const reply = await requestTranscription(this.#supervisor.baseUrl, pcm, {
        ...options,
        partial: !isFinal,
        modelId: modelId === this.#primaryModel ? undefined : modelId,
      })
      if (reply.status === 409 && mayReload && modelId) {
        await reply.body?.cancel()
        this.#auxModel = null
        await this.ensureAuxModel(modelId)
        continue
      }
      if (!reply.ok) {
        throw new VyraError(ErrorCode.STTTranscriptionFailed, `전사 실패 (HTTP ${reply.status}): ${await reply.text()}`)
      }
      const result = await readTranscription(reply, began)
      const summary = `${result.text.length} characters, ${result.processingTime}ms`
      if (isFinal) log.info(`전사 완료: ${summary}, ${result.language}`)
      else log.debug(`부분 전사: ${summary}`)
      return result
    }
  }

  #armIdleTimer(): void {
    clearTimeout(this.#idleTimer)
    if (!this.#primaryReady || this.#disposed) return
    this.#idleTimer = setTimeout(() => void this.releasePrimaryModel(), IDLE_MODEL_UNLOAD_MS)
    this.#idleTimer.unref()
  }

  #onEngineExit(): void {
    this.#engineExits++
    clearTimeout(this.#idleTimer)
    this.#primaryReady = false
    this.#auxModel = null
  }

  #onEngineCrash({ attempt, maxAttempts, delayMs }: { attempt: number; maxAttempts: number; delayMs: number }) {
    if (this.#disposed) return
    log.warn(`Sidecar crash — ${delayMs}ms 뒤 재시작 (${attempt}/${maxAttempts})`)
    const modelId = this.#primaryModel ?? this.#load?.modelId
    this.#primaryModel = null
    // Without a model nothing is loaded: loading one that isn't installed would start a download.
    if (modelId) this.#track(modelId, this.#reload(modelId))
  }

  async #reload(modelId: string): Promise<void> {
    try {
      await this.#supervisor.ready()
      if (this.#disposed) throw new VyraError(ErrorCode.STTTranscriptionCancelled, '서비스 종료로 재시작 취소')
      await this.#loadPrimary(modelId)
    } catch (thrown) {
      log.error(`Sidecar 재시작 실패: ${causeOf(thrown)}`)
      throw thrown
    }
  }

  /** Lets the engine's files be replaced, but never under words that are being transcribed. */
  async #releaseEngineFiles(): Promise<() => Promise<void>> {
    if (this.#finalsRunning > 0) {
      throw new VyraError(ErrorCode.STTSidecarCommunicationFailed, '전사가 진행 중입니다')
    }
    const modelId = this.#primaryReady ? this.#primaryModel : null
    const resume = await this.#supervisor.holdForReplacement()
    return async () => {
      const ran = resume()
      if (!ran || this.#disposed) return
      // Not awaited: the start may itself wait for the installation that called this.
      const restart = modelId ? this.initialize(modelId) : this.#supervisor.ready()
      restart.catch((thrown) => log.error(`Sidecar 재시작 실패: ${causeOf(thrown)}`))
    }
  }

  #report(error: unknown): void {
    if (this.#errorReported) return
    this.#errorReported = true
    this.emit('error', { error })
    log.error(`STT 에러: [${error instanceof VyraError ? error.code : ''}] ${causeOf(error)}`)
  }

  #setState(state: LocalSTTState): void {
    if (state === this.#state) return
    log.debug(`STTState: ${this.#state} -> ${state}`)
    this.#state = state
  }
}

let service: LocalSTTService | undefined

export function getLocalSTTService(): LocalSTTService {
  service ??= new LocalSTTService()
  return service
}

export async function disposeLocalSTTServiceIfStarted(): Promise<void> {
  await service?.dispose()
}

function engineGone(): VyraError {
  return new VyraError(ErrorCode.STTSidecarCommunicationFailed, 'Sidecar 프로세스가 실행 중이 아닙니다')
}
