import { EventEmitter } from 'node:events'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type {
  LlmConnectionCheck,
  LlmModelInfo,
  LlmServerStartResult,
  LlmServerStatus,
  ModelPullProgress,
} from '../../shared/language/types.ts'
import { normalizeLoopbackUrl } from '../../shared/loopback.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { configGet } from '../settings/config-service.ts'
import { patientFetch } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { ModelCalls } from './model-calls.ts'
import { findOllamaProgram, OLLAMA_DOWNLOAD_PAGE, startOllamaProgram } from './ollama-program.ts'
import { pullOllamaModel } from './ollama-pull.ts'
import type { LlmGenerateResult } from './types.ts'

export const log = getLogger('LocalLLMService')

const START_CHECK_TIMEOUT_MS = 1500
const AVAILABILITY_TIMEOUT_MS = 2000
const MODEL_LIST_TIMEOUT_MS = 5000
const POLL_INTERVAL_MS = 5000
/** A server that was just started is looked for again after these. */
const CHECKS_AFTER_START_MS = [1000, 3000]

export interface LocalLLMEvents {
  'availability-changed': [event: { available: boolean }]
  'pull-progress': [progress: ModelPullProgress]
  token: [event: { token: string; done: boolean }]
  complete: [event: { result: LlmGenerateResult }]
}

export type LocalLLMState = 'unavailable' | 'available' | 'generating'

/** Read at every use, so that a changed setting applies to the next request. */
export function getOllamaServerUrl(): string {
  return normalizeLoopbackUrl(configGet('ollamaServerUrl') || CONFIG_DEFAULTS.ollamaServerUrl)
}

export function ollamaEndpoint(path: string): string {
  return `${getOllamaServerUrl().replace(/\/+$/, '')}/api/${path}`
}

export function getLocalModelId(): string {
  return configGet('llmModelId') || CONFIG_DEFAULTS.llmModelId
}

/** The local model server as a whole: whether it is there, its models and its downloads. */
export class LocalModelServer extends EventEmitter<LocalLLMEvents> {
  protected readonly _calls = new ModelCalls(() => this._refreshState())
  private _state: LocalLLMState = 'unavailable'
  private _available = false
  private _serverVersion: string | null = null
  private _disposed = false
  private _pollInterval: NodeJS.Timeout | undefined
  private _ensureRunningPromise: Promise<LlmServerStartResult> | undefined
  private readonly _startCheckTimers = new Set<NodeJS.Timeout>()
  private readonly _pullInFlight = new Map<string, Promise<void>>()
  private readonly _pullControllers = new Set<AbortController>()

  get state(): LocalLLMState {
    return this._state
  }

  get serverVersion(): string | null {
    return this._serverVersion
  }

  isAvailable(): boolean {
    return this._available
  }

  getStatus(): LlmServerStatus {
    const reachable = this._state === 'generating' ? 'connecting' : 'connected'
    return {
      connectionState: this._available ? reachable : 'disconnected',
      serverUrl: getOllamaServerUrl(),
      activeModel: getLocalModelId(),
      serverVersion: this._serverVersion,
    }
  }

  /** Starts the server when it is installed and not running. Its readiness is found by the availability checks. */
  ensureRunning(): Promise<LlmServerStartResult> {
    this._ensureRunningPromise ??= this._ensureRunning().finally(() => {
      this._ensureRunningPromise = undefined
    })
    return this._ensureRunningPromise
  }

  async startServer(): Promise<LlmServerStartResult> {
    const result = await this.ensureRunning()
    if ((result === 'starting' || result === 'running') && !this._disposed) {
      for (const delay of CHECKS_AFTER_START_MS) this._checkLater(delay)
    }
    return result
  }

  startPolling(): void {
    if (this._pollInterval || this._disposed) return
    void this._checkAvailability()
    this._pollInterval = setInterval(() => {
      // A busy server answers late; that must not make it look gone.
      if (this._state !== 'generating') void this._checkAvailability()
    }, POLL_INTERVAL_MS)
    log.info('Ollama availability polling started')
  }

  stopPolling(): void {
    clearInterval(this._pollInterval)
    this._pollInterval = undefined
  }

  async checkConnection(): Promise<LlmConnectionCheck> {
    await this._checkAvailability()
    const models = this._available ? await this.getModels() : []
    return { available: this._available, version: this._serverVersion, models }
  }

  /** Empty when the server can't be asked. */
  async getModels(): Promise<LlmModelInfo[]> {
    const { ok, body } = await ask('tags', MODEL_LIST_TIMEOUT_MS)
    const models = (body as { models?: unknown } | null | undefined)?.models
    return ok && Array.isArray(models) ? models.filter(Boolean).map(describeModel) : []
  }

  /** A second request for a model that is being downloaded joins the running download. */
  pullModel(modelId: string): Promise<void> {
    const running = this._pullInFlight.get(modelId)
    if (running) {
      log.info(`Pull 진행 중 재요청 — 기존 작업에 합류: ${modelId}`)
      return running
    }
    const pull = this._pull(modelId).finally(() => this._pullInFlight.delete(modelId))
    this._pullInFlight.set(modelId, pull)
    return pull
  }

  cancelGeneration(): void {
    if (this._calls.cancelAll()) log.info('LLM generation cancelled')
  }

  dispose(): void {
    this._disposed = true
    for (const timer of this._startCheckTimers) clearTimeout(timer)
    this._startCheckTimers.clear()
    for (const controller of this._pullControllers) controller.abort()
    this.stopPolling()
    this.cancelGeneration()
    this._available = false
    this._serverVersion = null
    this._refreshState()
    this.removeAllListeners()
    log.info('LocalLLMService disposed')
  }

  private _refreshState(): void {
    if (this._disposed) this._state = 'unavailable'
    else if (this._calls.size > 0) this._state = 'generating'
    else this._state = this._available ? 'available' : 'unavailable'
  }

  private async _ensureRunning(): Promise<LlmServerStartResult> {
    if (await this._ping()) {
      log.info('Ollama server already running')
      return 'running'
    }
    const program = await findOllamaProgram()
    if (!program) {
      log.warn(`Ollama binary not found — install from ${OLLAMA_DOWNLOAD_PAGE}`)
      return 'not-installed'
    }
    log.info(`Ollama not running, auto-starting from ${program}`)
    try {
      startOllamaProgram(program)
    } catch (thrown) {
      log.error(`Failed to spawn ollama serve: ${causeOf(thrown)}`)
      return 'failed'
    }
    log.info('Ollama serve spawned (detached) — polling will detect readiness')
    return 'starting'
  }

  private async _ping(): Promise<boolean> {
    const { ok, version } = await askVersion(START_CHECK_TIMEOUT_MS)
    if (ok && version) this._serverVersion = version
    return ok || (await ask('tags', START_CHECK_TIMEOUT_MS)).ok
  }

  private async _checkAvailability(): Promise<void> {
    if (this._disposed) return
    const { ok, version } = await askVersion(AVAILABILITY_TIMEOUT_MS)
    if (this._disposed) return
    const available = ok || (await ask('tags', AVAILABILITY_TIMEOUT_MS)).ok
    if (this._disposed) return

    const hasChanged = available !== this._available
    this._available = available
    if (version) this._serverVersion = version
    if (!hasChanged) return
    this._refreshState()
    if (!available) this._serverVersion = null
    this.emit('availability-changed', { available })
    if (available) log.info(`Ollama server connected (version: ${this._serverVersion ?? 'active'})`)
    else log.warn('Ollama server disconnected')
  }

  private _checkLater(delay: number): void {
    const timer = setTimeout(() => {
      this._startCheckTimers.delete(timer)
      void this._checkAvailability()
    }, delay)
    this._startCheckTimers.add(timer)
  }

  private async _pull(modelId: string): Promise<void> {
    if (this._disposed) throw new VyraError(ErrorCode.LLMProcessingCancelled, 'LocalLLMService disposed')
    const controller = new AbortController()
    this._pullControllers.add(controller)
    log.info(`Pull 시작: ${modelId}`)
    try {
      const server = ollamaEndpoint('pull')
      await pullOllamaModel(server, modelId, controller.signal, (progress) => this.emit('pull-progress', progress))
      log.info(`Pull 완료: ${modelId}`)
    } finally {
      this._pullControllers.delete(controller)
    }
  }
}

interface Answer {
  ok: boolean
  body?: unknown
}

async function ask(path: string, timeoutMs: number): Promise<Answer> {
  try {
    const response = await patientFetch(ollamaEndpoint(path), { signal: AbortSignal.timeout(timeoutMs) })
    return { ok: response.ok, body: await response.json().catch(() => undefined) }
  } catch {
    return { ok: false }
  }
}

async function askVersion(timeoutMs: number): Promise<{ ok: boolean; version?: string }> {
  const { ok, body } = await ask('version', timeoutMs)
  const version = ok && (body as { version?: unknown } | null | undefined)?.version
  return typeof version === 'string' && version ? { ok, version } : { ok }
}

interface ModelEntry {
  name: string
  size: number
  modified_at: string
  parameter_size?: string
  quantization_level?: string
  /** Where current servers put the two above. */
  details?: { parameter_size?: string; quantization_level?: string }
}

function describeModel(entry: ModelEntry): LlmModelInfo {
  return {
    id: entry.name,
    name: entry.name,
    sizeBytes: entry.size,
    parameterSize: entry.parameter_size ?? entry.details?.parameter_size ?? '',
    quantization: entry.quantization_level ?? entry.details?.quantization_level ?? '',
    modifiedAt: entry.modified_at,
  }
}
