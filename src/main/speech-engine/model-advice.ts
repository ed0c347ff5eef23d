import { causeOf } from '../../shared/errors.ts'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import { configGet } from '../settings/config-service.ts'
import { setAndTell } from '../settings/set-and-tell.ts'
import { getLogger } from '../system/logger.ts'
import { engineFetch } from './engine-key.ts'
import { isSidecarLaunchAvailableOffline } from './sidecar-launch.ts'
import type { SidecarSupervisor } from './sidecar-supervisor.ts'
import { isModelOnDisk, MODEL_CATALOG } from './speech-models.ts'

const ADVICE_TIMEOUT_MS = 5_000

const log = getLogger('ModelAdvice')

/** At the very first start nobody has chosen a model yet: then the engine names one that this machine can carry. */
export class ModelAdvice {
  readonly #supervisor: SidecarSupervisor
  #settled: Promise<void> | undefined

  constructor(supervisor: SidecarSupervisor) {
    this.#supervisor = supervisor
  }

  /** Resolves when the setting names the model to offer. */
  settle(): Promise<void> {
    this.#settled ??= this.#advise().catch((thrown) => log.debug(`No advice on a model: ${causeOf(thrown)}`))
    return this.#settled
  }

  async #advise(): Promise<void> {
    if (configGet('onboardingCompleted') || !isUnchosen() || !isSidecarLaunchAvailableOffline()) return
    const baseUrl = await this.#supervisor.ready()
    const signal = AbortSignal.timeout(ADVICE_TIMEOUT_MS)
    const reply = await engineFetch(`${baseUrl}/models/advice`, { signal })
    const { model_id: modelId } = (await reply.json()) as { model_id?: string }
    if (!modelId || !isUnchosen() || !MODEL_CATALOG.some(({ id }) => id === modelId)) return
    setAndTell('sttModelId', modelId)
    log.info(`The model for this machine: ${modelId}`)
  }
}

const isUnchosen = () =>
  configGet('sttModelId') === CONFIG_DEFAULTS.sttModelId && !MODEL_CATALOG.some(({ id }) => isModelOnDisk(id))
