import { LOCAL_LLM_KEEP_ALIVE_MS } from '../language/model-residency.ts'

/** After an answer. Less than it stays, so that no request goes to a model that the server is just unloading. */
export const BELIEVED_WARM_MS = LOCAL_LLM_KEEP_ALIVE_MS - 30_000

/** Tells until when the local server is expected to hold a model; null for one that nobody asked for. */
interface ModelResidencyPort {
  residentUntil(model: string): number | null
}

/** Which model the local server holds in memory, as far as we know. */
export class ModelWarmTracker {
  readonly #residency: ModelResidencyPort | null
  #warm: { model: string; until: number } | null = null
  #failed: { model: string; at: number } | null = null

  constructor(residency: ModelResidencyPort | null = null) {
    this.#residency = residency
  }

  get warmUntil(): number {
    return this.#warm?.until ?? 0
  }

  noteWarm(model: string, until: number): void {
    this.#warm = { model, until }
    if (this.#failed?.model === model) this.#failed = null
  }

  noteCold(model: string): void {
    if (this.#warm?.model === model) this.#warm = null
  }

  noteWarmUpFailure(model: string, now: number): void {
    this.#failed = { model, at: now }
  }

  isWarm(model: string | null, now: number): boolean {
    if (!model || this.#warm?.model !== model || now >= this.#warm.until) return false
    // Another feature may have asked the server to keep it for less time.
    return now < (this.#residency?.residentUntil(model) ?? Number.POSITIVE_INFINITY)
  }

  isBackingOff(model: string | null, now: number, backOffMs: number): boolean {
    return this.#failed !== null && this.#failed.model === model && now - this.#failed.at < backOffMs
  }
}
