import { EventEmitter } from 'node:events'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type {
  LlmConnectionCheck,
  LlmModelInfo,
  LlmServerStartResult,
  LlmServerStatus,
  ModelPullProgress,
} from '../../shared/language/types.ts'
import { normalizeLoopbackUrl, withProtocol } from '../../shared/loopback.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import { configGet } from '../settings/config-service.ts'
import { patientFetch } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { getLocalModelId, noteInstalledModels } from './installed-model.ts'
import { ModelCalls } from './model-calls.ts'
import { findOllamaProgram, startOllamaProgram } from './ollama-program.ts'
import { pullOllamaModel } from './ollama-pull.ts'

export const log = getLogger('LocalLLMService')

const START_CHECK_TIMEOUT_MS = 1500
const AVAILABILITY_TIMEOUT_MS = 2000
const MODEL_LIST_TIMEOUT_MS = 5000
const POLL_INTERVAL_MS = 5000
/** So often in a row a server that is there may be too busy to say so. */
const MOST_LATE_ANSWERS = 6
/** A server that was just started is looked for again after these. */
const CHECKS_AFTER_START_MS = [1000, 3000]

interface LocalLLMEvents {
  'availability-changed': [event: { available: boolean }]
  'pull-progress': [progress: ModelPullProgress]
}

type LocalLLMState = 'unavailable' | 'available' | 'generating'

/** Read at every use, so that a changed setting applies to the next request. */
export function getOllamaServerUrl(): string {
  const chosen = configGet('ollamaServerUrl').trim() || CONFIG_DEFAULTS.ollamaServerUrl
  // The server itself speaks no other protocol; another one, at the usual port of a public name, may stand before it.
  const isPublic = /^[^:/]+\.[a-z]{2,}(?:\/|$)/i.test(chosen)
  return normalizeLoopbackUrl(isPublic || chosen.includes('://') ? withProtocol(chosen) : `http://${chosen}`)
}

export function ollamaEndpoint(path: string): string {
  return `${getOllamaServerUrl().replace(/\/+$/, '')}/api/${path}`
}

/** The local model server as a whole: whether it is there, its models and its downloads. */
export class LocalModelServer extends EventEmitter<LocalLLMEvents> {
  protected readonly calls = new ModelCalls(() => this.#refreshState())
  #state: LocalLLMState = 'unavailable'
  #available = false
  #lateAnswers = 0
  #serverVersion: string | null = null
  #disposed = false
  #pollInterval: NodeJS.Timeout | undefined
  readonly #firstCheck = Promise.withResolvers<void>()
  #ensureRunningPromise: Promise<LlmServerStartResult> | undefined
  readonly #startCheckTimers = new Set<NodeJS.Timeout>()
  readonly #pullInFlight = new Map<string, Promise<void>>()
  readonly #pullControllers = new Set<AbortController>()

  get state(): LocalLLMState {
    return this.#state
  }

  get serverVersion(): string | null {
    return this.#serverVersion
  }

  isAvailable(): boolean {
    return this.#available
  }

  getStatus(): LlmServerStatus {
    const reachable = this.#state === 'generating' ? 'connecting' : 'connected'
    return {
      connectionState: this.#available ? reachable : 'disconnected',
      serverUrl: getOllamaServerUrl(),
      activeModel: getLocalModelId(),
      serverVersion: this.#serverVersion,
    }
  }

  /** Once it is known: a server that nobody has asked yet isn't off. */
  async getCheckedStatus(): Promise<LlmServerStatus> {
    await this.#firstCheck.promise
    return this.getStatus()
  }

  /** Starts the server when it is installed and not running. Its readiness is found by the availability checks. */
  ensureRunning(): Promise<LlmServerStartResult> {
    this.#ensureRunningPromise ??= this.#ensureRunning().finally(() => {
      this.#ensureRunningPromise = undefined
    })
    return this.#ensureRunningPromise
  }

  async startServer(): Promise<LlmServerStartResult> {
    const result = await this.ensureRunning()
    if ((result === 'starting' || result === 'running') && !this.#disposed) {
      for (const delay of CHECKS_AFTER_START_MS) this.#checkLater(delay)
    }
    return result
  }

  startPolling(): void {
    if (this.#pollInterval || this.#disposed) return
    void this.checkAvailability().finally(this.#firstCheck.resolve)
    this.#pollInterval = setInterval(() => {
      // A busy server answers late; that must not make it look gone.
      if (this.#state !== 'generating') void this.checkAvailability()
    }, POLL_INTERVAL_MS)
    log.info('Ollama availability polling started')
  }

  stopPolling(): void {
    clearInterval(this.#pollInterval)
    this.#pollInterval = undefined
  }

  async checkConnection(): Promise<LlmConnectionCheck> {
    await this.checkAvailability()
    const models = this.#available ? await this.getModels() : []
    // A busy server may have told none.
    if (models.length > 0) noteInstalledModels(models)
    return { available: this.#available, version: this.#serverVersion, models }
  }

  /** Empty when the server can't be asked. */
  async getModels(): Promise<LlmModelInfo[]> {
    const { ok, body } = await ask('tags', MODEL_LIST_TIMEOUT_MS)
    const models = (body as { models?: unknown } | null | undefined)?.models
    return ok && Array.isArray(models)
      ? models.filter((model) => typeof model?.name === 'string').map(describeModel)
      : []
  }

  /** A second request for a model that is being downloaded joins the running download. */
  pullModel(modelId: string): Promise<void> {
    const running = this.#pullInFlight.get(modelId)
    if (running) {
      log.info(`Pull 진행 중 재요청 — 기존 작업에 합류: ${modelId}`)
      return running
    }
    const pull = this.#pull(modelId).finally(() => this.#pullInFlight.delete(modelId))
    this.#pullInFlight.set(modelId, pull)
    return pull
  }

  cancelGeneration(): void {
    if (this.calls.cancelAll()) log.info('LLM generation cancelled')
  }

  dispose(): void {
    this.#disposed = true
    for (const timer of this.#startCheckTimers) clearTimeout(timer)
    this.#startCheckTimers.clear()
    for (const controller of this.#pullControllers) controller.abort()
    this.stopPolling()
    this.cancelGeneration()
    this.#available = false
    this.#serverVersion = null
    this.#refreshState()
    this.removeAllListeners()
    log.info('LocalLLMService disposed')
  }

  #refreshState(): void {
    if (this.#disposed) this.#state = 'unavailable'
    else if (this.calls.size > 0) this.#state = 'generating'
    else this.#state = this.#available ? 'available' : 'unavailable'
  }

  async #ensureRunning(): Promise<LlmServerStartResult> {
    if (await this.#ping()) {
      log.info('Ollama server already running')
      return 'running'
    }
    const program = findOllamaProgram()
    if (!program) {
      log.warn(`Ollama binary not found — install from ${SERVICE_ADDRESSES.modelServerDownload}`)
      return 'not-installed'
    }
    log.info(`Ollama not running, auto-starting from ${program}`)
    try {
      await startOllamaProgram(program)
    } catch (thrown) {
      log.error(`Failed to spawn ollama serve: ${causeOf(thrown)}`)
      return 'failed'
    }
    log.info('Ollama serve spawned (detached) — polling will detect readiness')
    return 'starting'
  }

  async #ping(): Promise<boolean> {
    const { ok, version } = await askVersion(START_CHECK_TIMEOUT_MS)
    if (ok && version) this.#serverVersion = version
    return ok || (await ask('tags', START_CHECK_TIMEOUT_MS)).ok
  }

  protected async checkAvailability(): Promise<void> {
    if (this.#disposed) return
    const { ok, version } = await askVersion(AVAILABILITY_TIMEOUT_MS)
    if (this.#disposed) return
    const answer = ok ? { ok } : await ask('tags', AVAILABILITY_TIMEOUT_MS)
    this.#lateAnswers = answer.isLate ? this.#lateAnswers + 1 : 0
    const isBusy = this.#available && this.#lateAnswers > 0 && this.#lateAnswers <= MOST_LATE_ANSWERS
    const available = answer.ok || isBusy
    if (this.#disposed) return

    const hasChanged = available !== this.#available
    this.#available = available
    if (version) this.#serverVersion = version
    if (!hasChanged) return
    this.#refreshState()
    if (!available) this.#serverVersion = null
    this.emit('availability-changed', { available })
    if (available) log.info(`Ollama server connected (version: ${this.#serverVersion ?? 'active'})`)
    else log.warn('Ollama server disconnected')
  }

  #checkLater(delay: number): void {
    const timer = setTimeout(() => {
      this.#startCheckTimers.delete(timer)
      void this.checkAvailability()
    }, delay)
    this.#startCheckTimers.add(timer)
  }

  async #pull(modelId: string): Promise<void> {
    if (this.#disposed) throw new VyraError(ErrorCode.LLMProcessingCancelled, 'LocalLLMService disposed')
    const controller = new AbortController()
    this.#pullControllers.add(controller)
    log.info(`Pull 시작: ${modelId}`)
    try {
      const server = ollamaEndpoint('pull')
      await pullOllamaModel(server, modelId, controller.signal, (progress) => this.emit('pull-progress', progress))
      log.info(`Pull 완료: ${modelId}`)
    } finally {
      this.#pullControllers.delete(controller)
    }
  }
}

interface Answer {
  ok: boolean
  /** Somebody listens there, and hasn't answered in time. */
  isLate?: boolean
  body?: unknown
}

async function ask(path: string, timeoutMs: number): Promise<Answer> {
  try {
    const response = await patientFetch(ollamaEndpoint(path), { signal: AbortSignal.timeout(timeoutMs) })
    // A hotel's network answers in the server's place, with a page.
    return { ok: response.ok, body: await response.json() }
  } catch (thrown) {
    return { ok: false, isLate: (thrown as Error).name === 'TimeoutError' }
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
