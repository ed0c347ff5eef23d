import { SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'

const MINUTE_MS = 60_000

interface BudgetOptions {
  failureCooldownThreshold?: number
  failureCooldownMs?: number
}

/** How often a model may be asked. It lives in memory: every run of the program starts anew. */
export class SuggestionBudget {
  readonly #options: Required<BudgetOptions>
  #lastRequestAt = 0
  #minuteStart = 0
  #minuteCount = 0
  #day = ''
  #dayCount = 0
  /** What the last request took, as long as it can be given back. */
  #taken: { previousRequestAt: number; minuteStart: number; day: string } | null = null
  #failures = 0
  #coolingUntil = 0

  constructor(options: BudgetOptions = {}) {
    const { failureCooldownThreshold, failureCooldownMs } = SUGGESTION_DEFAULTS
    this.#options = { failureCooldownThreshold, failureCooldownMs, ...options }
  }

  get lastRequestAt(): number {
    return this.#lastRequestAt
  }

  requestsToday(now: number): number {
    this.#roll(now)
    return this.#dayCount
  }

  snapshot(now: number): { sinceLastRequestMs: number; requestsThisMinute: number; requestsToday: number } {
    this.#roll(now)
    return {
      sinceLastRequestMs: now - this.#lastRequestAt,
      requestsThisMinute: this.#minuteCount,
      requestsToday: this.#dayCount,
    }
  }

  isCoolingDown(now: number): boolean {
    return now < this.#coolingUntil
  }

  consume(now: number): void {
    this.#roll(now)
    this.#taken = { previousRequestAt: this.#lastRequestAt, minuteStart: this.#minuteStart, day: this.#day }
    this.#lastRequestAt = now
    this.#minuteCount += 1
    this.#dayCount += 1
  }

  /** For a request that the user's typing made useless. */
  refund(): void {
    if (!this.#taken) return
    const { previousRequestAt, minuteStart, day } = this.#taken
    this.#taken = null
    this.#lastRequestAt = previousRequestAt
    if (minuteStart === this.#minuteStart) this.#minuteCount = Math.max(0, this.#minuteCount - 1)
    if (day === this.#day) this.#dayCount = Math.max(0, this.#dayCount - 1)
  }

  /** Lets the next pause ask at once; the counts stay. */
  relaxInterval(now: number, minIntervalMs: number): void {
    this.#lastRequestAt = Math.min(this.#lastRequestAt, now - minIntervalMs)
  }

  /** Whether it was one too many, and requests rest for a while. */
  noteFailure(now: number): boolean {
    this.#failures += 1
    if (this.#failures < this.#options.failureCooldownThreshold) return false
    this.#failures = 0
    this.#coolingUntil = now + this.#options.failureCooldownMs
    return true
  }

  noteSuccess(): void {
    this.#failures = 0
    this.#coolingUntil = 0
  }

  #roll(now: number): void {
    if (now - this.#minuteStart >= MINUTE_MS) {
      this.#minuteStart = now
      this.#minuteCount = 0
    }
    const day = new Date().toDateString()
    if (day !== this.#day) {
      this.#day = day
      this.#dayCount = 0
    }
  }
}
