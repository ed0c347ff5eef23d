import { LOCAL_LLM_KEEP_ALIVE_MS } from '../language/model-residency.ts'

/** So that no request goes to a model that the server is just unloading. */
const MARGIN_MS = 30_000

/** Which model the local server holds in memory, as far as we know. */
export class ModelWarmth {
  readonly #residentUntil: (model: string) => number | null
  #warm: { model: string; until: number } | null = null
  #failed: { model: string; at: number } | null = null

  constructor(residentUntil: (model: string) => number | null) {
    this.#residentUntil = residentUntil
  }

  noteWarm(model: string, now = Date.now()): void {
    this.#warm = { model, until: now + LOCAL_LLM_KEEP_ALIVE_MS - MARGIN_MS }
    if (this.#failed?.model === model) this.#failed = null
  }

  noteCold(model: string): void {
    if (this.#warm?.model === model) this.#warm = null
  }

  noteFailure(model: string, now: number): void {
    this.#failed = { model, at: now }
  }

  isWarm(model: string | null, now: number): boolean {
    return this.remainingMs(model, now) > 0
  }

  remainingMs(model: string | null, now: number): number {
    if (!model || this.#warm?.model !== model) return 0
    // Another feature may have asked the server to keep it for less time.
    const resident = this.#residentUntil(model) ?? Number.POSITIVE_INFINITY
    return now < resident ? this.#warm.until - now : 0
  }

  hasJustFailed(model: string | null, now: number, backOffMs: number): boolean {
    return this.#failed !== null && this.#failed.model === model && now - this.#failed.at < backOffMs
  }
}
