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
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { ENGINE_STATES, EngineModels, engineGone, type LocalSTTState } from './engine-models.ts'
import { isSidecarLaunchAvailableOffline } from './sidecar-launch.ts'
import { SidecarSupervisor } from './sidecar-supervisor.ts'
import { type EngineOptions, readTranscription, requestTranscription } from './speech-engine-client.ts'
import { SpeechModelDownloads } from './speech-model-download.ts'
import { isModelOnDisk, MODEL_CATALOG } from './speech-models.ts'
import { BUILT_IN_SIZE, standInFor } from './stand-in.ts'

interface LocalSTTEvents {
  'model-loaded': [{ model: WhisperModelInfo; loadTimeMs: number }]
  'transcription-delta': [{ text: string; isFinal: true }]
  'transcription-complete': [{ result: TranscriptionResult }]
  'download-progress': [ModelDownloadProgress]
  'runtime-progress': [RuntimeProgressEvent]
  /** The engine took a damaged model away, and hears with the one that comes with the program. */
  'model-damaged': [VyraError]
  error: [{ error: unknown }]
}

const MOST_CALLED_OFF = 4

const log = getLogger('LocalSTTService')

/** The program's one client of the local speech engine: it transcribes, and fetches models. */
export class LocalSTTService extends EventEmitter<LocalSTTEvents> {
  readonly #supervisor: SidecarSupervisor
  readonly #downloads: SpeechModelDownloads
  readonly #models: EngineModels
  #disposed = false
  /** Words that callers waited for in vain since the last that came. */
  #calledOff = 0
  readonly #leaveProvisioner: () => void

  constructor(supervisor: SidecarSupervisor = new SidecarSupervisor()) {
    super()
    this.#supervisor = supervisor
    this.on('error', () => {})
    this.#downloads = new SpeechModelDownloads(supervisor, (progress) => this.emit('download-progress', progress))
    this.#models = new EngineModels(supervisor, {
      onLoaded: (loaded) => this.emit('model-loaded', loaded),
      onError: (error) => this.emit('error', { error }),
    })
    const provisioner = getRuntimeProvisioner()
    const relay = (progress: RuntimeProgressEvent) => this.emit('runtime-progress', progress)
    provisioner.on('progress', relay)
    this.#leaveProvisioner = () => provisioner.off('progress', relay)
  }

  get state(): LocalSTTState {
    return this.#models.state
  }

  get currentModelId(): string | null {
    return this.#models.primary
  }

  get sidecarBaseUrl(): string | null {
    return this.#supervisor.isHealthy ? this.#supervisor.baseUrl : null
  }

  async initialize(modelId: string = configGet('sttModelId')): Promise<void> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.STTSidecarSpawnFailed, 'LocalSTTService가 이미 dispose되었습니다')
    }
    await this.#loadOrReplace(modelId, (loadable) => this.#models.load(loadable))
  }

  async transcribe(pcm: Uint8Array, options: EngineOptions = {}): Promise<TranscriptionResult> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.STTTranscriptionFailed, 'LocalSTTService가 이미 dispose되었습니다')
    }
    if (!pcm.length) throw new VyraError(ErrorCode.STTNoAudioData, '오디오 데이터가 비어있습니다')
    if (!this.#models.isReady) {
      if (options.requireInstalled) await this.#requireInstalled()
      await this.#models.loading
      if (!this.#models.isReady) await this.initialize()
      if (!this.#models.isReady) {
        throw new VyraError(ErrorCode.STTSidecarCommunicationFailed, 'STT 모델이 준비되지 않았습니다')
      }
    }
    return this.#send(pcm, options, { mayLoad: true })
  }

  /** A preview of a running recording. It never fails and never loads a model: an empty text means none. */
  async transcribePartial(pcm: Uint8Array, options: EngineOptions = {}): Promise<string> {
    if (this.#disposed || !this.#models.isReady || !pcm.length || !this.#supervisor.isHealthy) return ''
    try {
      return (await this.#send(pcm, { ...options, partial: true }, { mayLoad: false })).text
    } catch (thrown) {
      log.debug(`부분 전사 실패(무시): ${causeOf(thrown)}`)
      return ''
    }
  }

  /** Whether words can be heard while the chosen model isn't there yet. */
  get hearsWithoutModel(): boolean {
    return this.#supervisor.hearsWithoutModel === true
  }

  /** The same before the engine has told. */
  get mayHearWithoutModel(): boolean {
    return this.#supervisor.hearsWithoutModel ?? isSidecarLaunchAvailableOffline()
  }

  /** Finds out how to hear without the chosen model, where that needs no installation. */
  async prepareStandIn(): Promise<void> {
    if (!this.#disposed && isSidecarLaunchAvailableOffline()) await this.#supervisor.ready()
  }

  async warmUp(): Promise<boolean> {
    if (this.#disposed) return false
    if (this.state === 'ready' && this.currentModelId) return true
    const modelId = configGet('sttModelId')
    if (!modelId) {
      log.info('STT 워밍업 생략: 모델이 선택되지 않았습니다')
      return false
    }
    if (!isModelOnDisk(modelId)) await this.prepareStandIn()
    if (!isModelOnDisk(modelId) && !this.hearsWithoutModel) {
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
    return this.#isLoadable(modelId) || (modelId === BUILT_IN_SIZE && this.mayHearWithoutModel)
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
    await this.#loadOrReplace(modelId, (loadable) => this.#models.loadAux(loadable))
  }

  releaseAuxModel(): Promise<void> {
    return this.#models.releaseAux()
  }

  /** Gives the model's memory back. */
  releasePrimaryModel(): Promise<void> {
    return this.#models.releasePrimary()
  }

  getStatus(): STTStatus {
    return {
      engineState: ENGINE_STATES[this.state],
      activeModel: this.currentModelId,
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
    this.#downloads.close()
    this.#leaveProvisioner()
    this.#models.close()
    await this.#supervisor.dispose()
    log.info('LocalSTTService dispose 완료')
  }

  #isLoadable(modelId: string): boolean {
    return Boolean(modelId) && (modelId === this.currentModelId || isModelOnDisk(modelId))
  }

  /** The engine would fetch a missing model, for longer than anybody waits for words, and without a sign of it. */
  async #findLoadable(modelId: string): Promise<string> {
    if (this.#isLoadable(modelId)) return modelId
    if (!this.#supervisor.isHealthy) await this.prepareStandIn()
    const standIn = standInFor(modelId, this.hearsWithoutModel)
    if (standIn === modelId) throw notInstalled(modelId)
    return standIn
  }

  async #loadOrReplace(modelId: string, load: (loadable: string) => Promise<void>): Promise<void> {
    const loadable = await this.#findLoadable(modelId)
    try {
      await load(loadable)
    } catch (thrown) {
      if (loadable !== modelId || isModelOnDisk(modelId)) throw thrown
      await load(await this.#findLoadable(modelId))
      // To whoever had that very one, nothing has changed.
      if (this.isModelInstalled(modelId)) return
      const damage = new VyraError(ErrorCode.STTModelNotFound, `The speech model was damaged: ${modelId}`)
      this.emit('model-damaged', damage.because('zared.warning.modelDamaged'))
    }
  }

  async #requireInstalled(): Promise<void> {
    const modelId = configGet('sttModelId')
    if (!isModelOnDisk(modelId)) await this.prepareStandIn()
    if (!isModelOnDisk(modelId) && !this.hearsWithoutModel) throw notInstalled(modelId)
    if (!this.#supervisor.isHealthy && !isSidecarLaunchAvailableOffline()) {
      throw new VyraError(ErrorCode.STTEngineNotInstalled, '로컬 음성 엔진이 설치되어 있지 않습니다')
    }
  }

  async #send(
    pcm: Uint8Array,
    options: EngineOptions,
    { mayLoad }: { mayLoad: boolean },
  ): Promise<TranscriptionResult> {
    if (!this.#supervisor.isHealthy) throw engineGone()
    const isFinal = options.partial !== true
    return this.#models.use(isFinal, async () => {
      try {
        const result = await this.#requestResult(pcm, options, mayLoad)
        if (isFinal) {
          this.#calledOff = 0
          this.emit('transcription-delta', { text: result.text, isFinal: true })
          this.emit('transcription-complete', { result })
        }
        return result
      } catch (thrown) {
        if (thrown instanceof VyraError) throw thrown
        const message = causeOf(thrown)
        if (/abort|timeout/i.test(message)) {
          // The engine itself may answer while its recogniser is stuck, or only slow: the caller's patience may be short.
          const isStuck = !options.signal?.aborted || ++this.#calledOff >= MOST_CALLED_OFF
          if (isFinal && isStuck) this.#supervisor.replace()
          throw new VyraError(ErrorCode.STTTranscriptionTimeout, `전사 타임아웃: ${message}`)
        }
        await this.#supervisor.noticeExit()
        throw new VyraError(ErrorCode.STTTranscriptionFailed, `전사 실패: ${message}`)
      }
    })
  }

  async #requestResult(pcm: Uint8Array, options: STTTranscribeOptions, mayLoad: boolean): Promise<TranscriptionResult> {
    const modelId = options.modelId && standInFor(options.modelId, this.hearsWithoutModel)
    for (let mayReload = mayLoad; ; mayReload = false) {
      const auxModel = modelId === this.currentModelId ? undefined : modelId
      const began = Date.now()
      const request = requestTranscription(this.#supervisor.baseUrl, pcm, { ...options, modelId: auxModel })
      const reply = await this.#supervisor.whileAlive(request)
      if (reply.status === 409) {
        if (!auxModel) this.#models.forgetPrimary()
        if (mayReload) {
          await reply.body?.cancel()
          if (!auxModel && options.requireInstalled) await this.#requireInstalled()
          await (auxModel ? this.#models.reloadAux(auxModel) : this.#models.reloadPrimary())
          continue
        }
      }
      if (!reply.ok) {
        throw new VyraError(ErrorCode.STTTranscriptionFailed, `전사 실패 (HTTP ${reply.status}): ${await reply.text()}`)
      }
      const result = await readTranscription(reply, began)
      const summary = `${result.text.length} characters, ${result.processingTime}ms`
      if (!options.partial) log.info(`전사 완료: ${summary}, ${result.language}`)
      else log.debug(`부분 전사: ${summary}`)
      return result
    }
  }
}

function notInstalled(modelId: string): VyraError {
  return new VyraError(ErrorCode.STTModelNotFound, `로컬 STT 모델이 설치되어 있지 않습니다: ${modelId || '(미선택)'}`)
}

let service: LocalSTTService | undefined

export function getLocalSTTService(): LocalSTTService {
  service ??= new LocalSTTService()
  return service
}

export async function disposeLocalSTTServiceIfStarted(): Promise<void> {
  await service?.dispose()
}
