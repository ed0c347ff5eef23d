import { configGet } from '../settings/config-service.ts'
import { patientFetch } from '../system/http-client.ts'
import type { SidecarSupervisor } from './sidecar-supervisor.ts'
import { isModelOnDisk } from './speech-models.ts'

/** The engine's name for its own recogniser, which needs no model and knows English only. */
export const STAND_IN_MODEL = 'built-in'

const HOME_TIMEOUT_MS = 8_000

/** Lets the engine's own recogniser take the place of a model that isn't downloaded yet. */
export class StandIn {
  readonly #supervisor: SidecarSupervisor
  #mayDownload = true

  constructor(supervisor: SidecarSupervisor) {
    this.#supervisor = supervisor
  }

  /** Starts the engine, which alone knows what it can do. */
  async prepare(): Promise<void> {
    const baseUrl = await this.#supervisor.ready()
    const signal = AbortSignal.timeout(HOME_TIMEOUT_MS)
    const home = await patientFetch(`${baseUrl}/download/home`, { signal })
    this.#mayDownload = ((await home.json()) as { reachable?: boolean }).reachable !== false
  }

  /** Whoever speaks another language is better served with the way to a model, if there is one. */
  get isWelcome(): boolean {
    if (!this.#supervisor.hearsWithoutModel) return false
    const language = configGet('sttLanguage')
    if (language !== 'auto') return language === 'en'
    return configGet('language') === 'en' || !this.#mayDownload
  }

  instead(modelId: string): string {
    return this.isWelcome && !isModelOnDisk(modelId) ? STAND_IN_MODEL : modelId
  }
}
