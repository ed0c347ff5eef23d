import { EventEmitter } from 'node:events'
import { causeOf, ErrorCode, reasonOf, VyraError } from '../../shared/errors.ts'
import { normalizeLoopbackUrl } from '../../shared/loopback.ts'
import { providerMeta, STT_PROVIDERS_META, usableModel } from '../../shared/speech/providers.ts'
import type {
  STTConnectionTestRequest,
  STTConnectionTestResult,
  STTProviderConfig,
  STTProviderMeta,
  STTStatus,
  STTTranscribeOptions,
  TranscriptionResult,
} from '../../shared/speech/types.ts'
import { isUnavailable } from '../runtime/component-source.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLocalSTTService, type LocalSTTService } from '../speech-engine/local-stt-service.ts'
import type { EngineOptions } from '../speech-engine/speech-engine-client.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { createCloudDrivers } from './drivers/cloud-drivers.ts'
import type { STTDriver } from './drivers/driver.ts'

/** Dictation's one action queue must not hang on a stalled fallback. */
const LOCAL_FALLBACK_TIMEOUT_MS = 180_000

/** What passes by itself. For anything else the service says what to do. */
const TEMPORARY = ['error.timeout', 'error.offline', 'error.serverFailed', 'zared.error.transcription']

/** The local engine would hear the same silence, or the user has given up. */
const NON_RECOVERABLE_CODES: readonly number[] = [
  ErrorCode.STTNoAudioData,
  ErrorCode.STTAudioTooShort,
  ErrorCode.STTTranscriptionCancelled,
]

interface ManagerEvents {
  'provider-changed': [{ provider: string }]
  'fallback-to-local': [{ provider: string; reason: string }]
  /** Once, until it has answered again: this machine hears what is said meanwhile. */
  'service-failing': [error: VyraError]
  'config-changed': [{ provider: string; config: Partial<STTProviderConfig> }]
}

type StoredConfigs = Record<string, Partial<STTProviderConfig>>

const log = getLogger('STTManager')

/** The one door to speech-to-text: sends a recording to the chosen provider and falls back to the local engine. */
export class STTManager extends EventEmitter<ManagerEvents> {
  readonly #local: LocalSTTService
  readonly #drivers: Map<string, STTDriver>
  #failing: string | null = null

  /** The language and the words that a dictation sends along, for the connection test. */
  dictationOptions: () => STTTranscribeOptions = () => ({ language: configGet('sttLanguage') })

  constructor(local: LocalSTTService = getLocalSTTService(), drivers: STTDriver[] = createCloudDrivers()) {
    super()
    this.#local = local
    this.#drivers = new Map(drivers.map((driver) => [driver.id, driver]))
  }

  getProviders(): STTProviderMeta[] {
    return STT_PROVIDERS_META
  }

  getActiveProvider(): string {
    return configGet('sttProvider')
  }

  setProvider(provider: string): void {
    log.info(`STT provider changed to: ${provider}`)
    configSet<string>('sttProvider', provider)
    if (provider !== 'local') void this.#local.releasePrimaryModel()
    this.emit('provider-changed', { provider })
  }

  getProviderConfig(provider: string): STTProviderConfig {
    const stored = storedConfigs()[provider] ?? {}
    const meta = providerMeta(provider)
    return {
      apiKey: stored.apiKey ?? '',
      baseUrl: normalizeLoopbackUrl(stored.baseUrl ?? meta?.defaultBaseUrl ?? ''),
      // Empty stays so: the field in the settings is being filled in.
      modelId: stored.modelId === '' ? '' : usableModel(provider, stored.modelId),
      temperature: stored.temperature ?? 0,
    }
  }

  setProviderConfig(provider: string, config: Partial<STTProviderConfig>): void {
    const configs = storedConfigs()
    const merged = { ...configs[provider], ...config }
    configSet<string>('sttProviderConfigs', { ...configs, [provider]: merged })
    this.#failing = null
    this.emit('config-changed', { provider, config: merged })
    log.info(`STT provider config updated for: ${provider}`)
  }

  async testConnection({ provider, ...given }: STTConnectionTestRequest): Promise<STTConnectionTestResult> {
    if (provider === 'local') {
      const { engineState, activeModel } = this.#local.getStatus()
      const message = `로컬 Whisper 준비됨 (상태: ${engineState}, 모델: ${activeModel ?? '미선택'})`
      return { success: true, latencyMs: 0, message }
    }
    const driver = this.#drivers.get(provider)
    if (!driver) return { success: false, latencyMs: 0, message: `지원되지 않는 STT 공급자입니다: ${provider}` }
    const config = this.getProviderConfig(provider)
    return driver.testConnection({ ...config, ...given }, this.dictationOptions())
  }

  async transcribe(pcm: Uint8Array, options: STTTranscribeOptions = {}): Promise<TranscriptionResult> {
    const provider = this.getActiveProvider()
    if (provider === 'local') return this.#local.transcribe(pcm, options)
    const driver = this.#drivers.get(provider)
    if (!driver) {
      log.warn(`Driver not found for provider ${provider}, falling back to local`)
      return this.#transcribeLocally(pcm, options)
    }
    const config = this.getProviderConfig(provider)
    const mayFallBack = configGet('sttFallbackToLocal')
    log.info(`Transcribing with cloud STT provider: ${provider} (model: ${config.modelId})`)
    try {
      const heard = await driver.transcribe(pcm, options, config)
      this.#failing = null
      return heard
    } catch (thrown) {
      const reason = causeOf(thrown)
      log.warn(`Cloud STT (${provider}) failed: ${reason}`)
      if (!mayFallBack || !isRecoverableByLocalFallback(thrown)) throw thrown
      log.info('Auto-fallback: executing Local Whisper transcription...')
      this.emit('fallback-to-local', { provider, reason })
      try {
        const heard = await this.#transcribeLocally(pcm, options)
        this.#noteFailure(provider, thrown)
        return heard
      } catch (localFailure) {
        log.error(`Local STT fallback also failed: ${causeOf(localFailure)}`)
        throw thrown
      }
    }
  }

  #noteFailure(provider: string, thrown: unknown): void {
    if (this.#failing === provider) return
    this.#failing = provider
    const reason = reasonOf(thrown)
    const error = new VyraError(ErrorCode.STTTranscriptionFailed, causeOf(thrown))
    const isTemporary = !reason || TEMPORARY.includes(reason.key)
    this.emit(
      'service-failing',
      isTemporary ? error.because('zared.warning.speechService') : error.because(reason.key, reason.values),
    )
  }

  /** Loads the local engine's model; a cloud provider is always ready. */
  async ensureReady(): Promise<void> {
    if (this.getActiveProvider() === 'local') await this.#local.initialize(configGet('sttModelId'))
  }

  /** Whether the local engine is chosen, and neither here nor to be had. */
  isEngineMissing(): boolean {
    return this.getActiveProvider() === 'local' && isUnavailable('sidecar')
  }

  /** The chosen local model while it still has to be downloaded. What is said while the engine starts waits for it. */
  getMissingModel(): string | null {
    if (this.getActiveProvider() !== 'local') return null
    if (this.#local.mayHearWithoutModel) return null
    const modelId = configGet('sttModelId')
    return this.#local.getModels().some(({ id, downloaded }) => id === modelId && !downloaded) ? modelId : null
  }

  supportsPartial(): boolean {
    return this.getActiveProvider() === 'local'
  }

  async transcribePartial(pcm: Uint8Array, options: EngineOptions = {}): Promise<string> {
    return this.supportsPartial() ? this.#local.transcribePartial(pcm, options) : ''
  }

  async warmUpLocal(): Promise<boolean> {
    if (this.getActiveProvider() !== 'local') return false
    return this.#local.warmUp()
  }

  getStatus(): STTStatus {
    const provider = this.getActiveProvider()
    if (provider === 'local') return { ...this.#local.getStatus(), activeProvider: provider }
    const meta = providerMeta(provider)
    return {
      engineState: 'ready',
      activeModel: this.getProviderConfig(provider).modelId || meta?.defaultModel || null,
      engineVersion: meta?.name ?? null,
      gpuAccelerated: false,
      activeProvider: provider,
    }
  }

  /** Only with what is on this machine already: a download would keep the user waiting for minutes. */
  #transcribeLocally(pcm: Uint8Array, options: STTTranscribeOptions): Promise<TranscriptionResult> {
    return withTimeLimit(
      this.#local.transcribe(pcm, { ...options, requireInstalled: true }),
      LOCAL_FALLBACK_TIMEOUT_MS,
      () => {
        const message = `Local STT fallback timed out after ${LOCAL_FALLBACK_TIMEOUT_MS}ms`
        throw new VyraError(ErrorCode.STTTranscriptionTimeout, message)
      },
    )
  }
}

function isRecoverableByLocalFallback(failure: unknown): boolean {
  return !(failure instanceof VyraError && NON_RECOVERABLE_CODES.includes(failure.code))
}

let manager: STTManager | undefined

export function getSTTManager(): STTManager {
  manager ??= new STTManager()
  return manager
}

function storedConfigs(): StoredConfigs {
  return (configGet('sttProviderConfigs') as StoredConfigs | undefined) ?? {}
}
