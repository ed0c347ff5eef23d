import { causeOf, ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import type { STTStatus, WhisperModelInfo } from '../../shared/speech/types.ts'
import { getLogger } from '../system/logger.ts'
import type { SidecarSupervisor } from './sidecar-supervisor.ts'
import { type ModelSlot, requestLoad, requestUnload } from './speech-engine-client.ts'
import { MODEL_CATALOG } from './speech-models.ts'

/** A loaded model takes gigabytes, so an unused one is given back. */
const IDLE_MODEL_UNLOAD_MS = 900_000

export type LocalSTTState = 'uninitialized' | 'loading' | 'ready' | 'transcribing' | 'error'

export const ENGINE_STATES: Record<LocalSTTState, STTStatus['engineState']> = {
  uninitialized: 'not-installed',
  loading: 'loading',
  ready: 'ready',
  transcribing: 'processing',
  error: 'error',
}

interface ModelEvents {
  onLoaded(loaded: { model: WhisperModelInfo; loadTimeMs: number }): void
  onError(error: unknown): void
}

const log = getLogger('LocalSTTService')

/**
 * The models in the engine's two slots: dictation's own in the first and another one, for captions,
 * in the second. After a crash dictation's is loaded again; when nobody uses it, its memory is given back.
 */
export class EngineModels {
  readonly #supervisor: SidecarSupervisor
  readonly #events: ModelEvents
  #state: LocalSTTState = 'uninitialized'
  #primary: string | null = null
  #isReady = false
  #aux: string | null = null
  #load: { modelId: string; done: Promise<void> } | null = null
  /** A load that overtook an unload would lose its model again. */
  #unloading: Promise<void> = Promise.resolve()
  #finalsRunning = 0
  /** Tells a load whether the engine that it loaded into still runs. */
  #engineExits = 0
  #isClosed = false
  #errorReported = false
  #idleTimer: NodeJS.Timeout | undefined

  constructor(supervisor: SidecarSupervisor, events: ModelEvents) {
    this.#supervisor = supervisor
    this.#events = events
    supervisor.on('exit', () => this.#onEngineExit())
    supervisor.on('crashed', (crash) => this.#onEngineCrash(crash))
    supervisor.on('gave-up', ({ error }) => {
      if (this.#isClosed) return
      this.#setState('error')
      this.#report(error)
    })
  }

  get state(): LocalSTTState {
    return this.#state
  }

  get primary(): string | null {
    return this.#primary
  }

  /** Whether dictation's model can be used at once. */
  get isReady(): boolean {
    return this.#isReady
  }

  get isInUse(): boolean {
    return this.#finalsRunning > 0
  }

  /** Settles with the load that is going on, if there is one. */
  get loading(): Promise<void> | undefined {
    return this.#load?.done
  }

  async load(modelId: string): Promise<void> {
    const isUsable = this.#state === 'ready' || this.#state === 'transcribing'
    if (this.#isReady && isUsable && modelId === this.#primary) {
      log.debug(`모델 ${modelId}이 이미 로딩되어 있습니다`)
      return
    }
    if (this.#load?.modelId !== modelId) this.#track(modelId, this.#loadPrimary(modelId))
    const load = this.#load
    try {
      await load?.done
    } catch (thrown) {
      // An engine that ended under the load starts again, with this model.
      if (!this.#load || this.#load === load || this.#load.modelId !== modelId) throw thrown
      await this.#load.done
    }
  }

  /** The engine may lose a model without exiting. */
  forgetPrimary(): void {
    this.#isReady = false
  }

  async reloadPrimary(): Promise<void> {
    if (this.#load) await this.#load.done
    else if (this.#primary) await this.load(this.#primary)
  }

  async loadAux(modelId: string): Promise<void> {
    await this.#supervisor.ready()
    if (modelId === this.#primary || modelId === this.#aux) return
    await this.#requestLoad(modelId, 'aux')
    this.#aux = modelId
  }

  /** For a model that the engine says it hasn't got. */
  async reloadAux(modelId: string): Promise<void> {
    this.#aux = null
    await this.loadAux(modelId)
  }

  async releaseAux(): Promise<void> {
    const modelId = this.#aux
    if (!modelId || !this.#supervisor.isHealthy) return
    try {
      const status = await requestUnload(this.#supervisor.baseUrl, 'aux')
      if (status === null) {
        if (this.#aux === modelId) this.#aux = null
        log.info(`보조 STT 모델 언로드: ${modelId}`)
      } else {
        log.warn(`보조 STT 모델 언로드 실패 (HTTP ${status})`)
      }
    } catch (thrown) {
      log.warn(`보조 STT 모델 언로드 실패: ${causeOf(thrown)}`)
    }
  }

  /** While the model is in use, its idle time decides instead. */
  async releasePrimary(): Promise<void> {
    clearTimeout(this.#idleTimer)
    if (this.#isClosed || (!this.#primary && !this.#isReady)) return
    if (this.isInUse || this.#load) {
      this.#armIdleTimer()
      return
    }
    const modelId = this.#primary
    this.#primary = null
    this.#isReady = false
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

  /** Runs a transcription; as long as a final one runs, no model is unloaded under it. */
  async use<Result>(isFinal: boolean, transcribe: () => Promise<Result>): Promise<Result> {
    clearTimeout(this.#idleTimer)
    if (isFinal) {
      this.#finalsRunning++
      this.#setState('transcribing')
    }
    try {
      return await transcribe()
    } finally {
      if (isFinal) this.#finalsRunning--
      // A crash or a reload may have set another state meanwhile, which says more.
      if (!this.isInUse && this.#state === 'transcribing') this.#setState('ready')
      this.#armIdleTimer()
    }
  }

  /** The engine's own end takes the models along. */
  close(): void {
    this.#setState('uninitialized')
    this.#isClosed = true
    clearTimeout(this.#idleTimer)
    this.#load = null
    this.#isReady = false
    this.#aux = null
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
      await this.#requestLoad(modelId, 'primary')
      if (engineExits !== this.#engineExits) throw engineGone()
      this.#primary = modelId
      this.#isReady = true
      this.#setState(this.isInUse ? 'transcribing' : 'ready')
      this.#supervisor.markStable()
      this.#armIdleTimer()
      log.info(`STT 초기화 완료: 모델=${modelId}`)
    } catch (thrown) {
      const error = wrapError(thrown, ErrorCode.STTModelLoadFailed, 'STT 초기화 실패')
      this.#setState('error')
      this.#report(error)
      throw error
    }
  }

  async #requestLoad(modelId: string, slot: ModelSlot): Promise<void> {
    const began = Date.now()
    log.info(`모델 로딩 시작: ${modelId} (${slot})`)
    const loading = this.#supervisor.whileAlive(requestLoad(this.#supervisor.baseUrl, modelId, slot))
    const loaded = await loading.catch(async (thrown) => {
      if (!(thrown instanceof VyraError)) await this.#supervisor.noticeExit()
      throw thrown
    })
    const loadTimeMs = Date.now() - began
    const model = MODEL_CATALOG.find(({ id }) => id === modelId)
    if (slot === 'primary' && model) this.#events.onLoaded({ model: { ...model, downloaded: true }, loadTimeMs })
    log.info(`모델 로딩 완료: ${loaded}, ${loadTimeMs}ms`)
  }

  #armIdleTimer(): void {
    clearTimeout(this.#idleTimer)
    if (!this.#isReady || this.#isClosed) return
    this.#idleTimer = setTimeout(() => void this.releasePrimary(), IDLE_MODEL_UNLOAD_MS)
    this.#idleTimer.unref()
  }

  #onEngineExit(): void {
    this.#engineExits++
    clearTimeout(this.#idleTimer)
    this.#isReady = false
    this.#aux = null
  }

  #onEngineCrash({ attempt, maxAttempts, delayMs }: { attempt: number; maxAttempts: number; delayMs: number }) {
    if (this.#isClosed) return
    log.warn(`Sidecar crash — ${delayMs}ms 뒤 재시작 (${attempt}/${maxAttempts})`)
    const modelId = this.#primary ?? this.#load?.modelId
    this.#primary = null
    // Without a model nothing is loaded: loading one that isn't installed would start a download.
    if (modelId) this.#track(modelId, this.#reload(modelId))
  }

  async #reload(modelId: string): Promise<void> {
    try {
      await this.#supervisor.ready()
      if (this.#isClosed) throw new VyraError(ErrorCode.STTTranscriptionCancelled, '서비스 종료로 재시작 취소')
      await this.#loadPrimary(modelId)
    } catch (thrown) {
      log.error(`Sidecar 재시작 실패: ${causeOf(thrown)}`)
      throw thrown
    }
  }

  #report(error: unknown): void {
    if (this.#errorReported) return
    this.#errorReported = true
    this.#events.onError(error)
    log.error(`STT 에러: [${error instanceof VyraError ? error.code : ''}] ${causeOf(error)}`)
  }

  #setState(state: LocalSTTState): void {
    if (this.#isClosed || state === this.#state) return
    log.debug(`STTState: ${this.#state} -> ${state}`)
    this.#state = state
  }
}

export function engineGone(): VyraError {
  return new VyraError(ErrorCode.STTSidecarCommunicationFailed, 'Sidecar 프로세스가 실행 중이 아닙니다')
}
