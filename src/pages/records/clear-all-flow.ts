export type ClearAllHistoryState = { phase: 'idle' | 'counting' } | { phase: 'confirming' | 'deleting'; count: number }

export interface ClearAllHistoryPort {
  /** Null when the number can't be read. */
  countAll(): Promise<number | null>
  deleteAll(): Promise<boolean>
}

/** Counts, asks, and deletes: once for each confirmation and never without one. */
export class ClearAllHistoryFlow {
  readonly #port: ClearAllHistoryPort
  readonly #onChange: (state: ClearAllHistoryState) => void
  #state: ClearAllHistoryState = { phase: 'idle' }
  #generation = 0

  constructor(port: ClearAllHistoryPort, onChange: (state: ClearAllHistoryState) => void = () => undefined) {
    this.#port = port
    this.#onChange = onChange
  }

  getState(): ClearAllHistoryState {
    return this.#state
  }

  async request(): Promise<void> {
    if (this.#state.phase !== 'idle') return
    this.#generation += 1
    const generation = this.#generation
    this.#enter({ phase: 'counting' })
    const count = await this.#port.countAll().catch(() => null)
    if (generation !== this.#generation) return
    this.#enter(count && count > 0 ? { phase: 'confirming', count } : { phase: 'idle' })
  }

  cancel(): void {
    if (this.#state.phase !== 'counting' && this.#state.phase !== 'confirming') return
    this.#generation += 1
    this.#enter({ phase: 'idle' })
  }

  async confirm(): Promise<boolean> {
    if (this.#state.phase !== 'confirming') return false
    this.#enter({ phase: 'deleting', count: this.#state.count })
    const deleted = await this.#port.deleteAll().catch(() => false)
    this.#generation += 1
    this.#enter({ phase: 'idle' })
    return deleted
  }

  #enter(state: ClearAllHistoryState): void {
    this.#state = state
    this.#onChange(state)
  }
}
