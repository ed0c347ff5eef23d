import { getLogger } from './logger.ts'
import { steadyNow } from './steady-clock.ts'
import { withTimeLimit } from './time-limit.ts'

const log = getLogger('lifecycle')

interface ShutdownEntry {
  name: string
  dispose: () => unknown
}

interface ShutdownReport {
  completed: string[]
  failed: string[]
  timedOut: string[]
}

type Outcome = keyof ShutdownReport

/** Whoever starts a process, hook, listener or timer registers here how it ends. */
export class ShutdownRegistry {
  #entries: ShutdownEntry[] = []
  #run: Promise<ShutdownReport> | undefined
  readonly #now: () => number
  readonly #reportError: (name: string, error: unknown) => void

  constructor(now: () => number = steadyNow, reportError: (name: string, error: unknown) => void = () => {}) {
    this.#now = now
    this.#reportError = reportError
  }

  get size(): number {
    return this.#entries.length
  }

  /** Answers how to take the entry out again. */
  register(entry: ShutdownEntry): () => void {
    this.#entries.push(entry)
    return () => {
      this.#entries = this.#entries.filter((other) => other !== entry)
    }
  }

  /** Disposes everything once, newest first, within one time limit for all of it. Never rejects. */
  disposeAll(timeLimitMs: number): Promise<ShutdownReport> {
    this.#run ??= this.#disposeAll(this.#now() + timeLimitMs)
    return this.#run
  }

  async #disposeAll(deadline: number): Promise<ShutdownReport> {
    const report: ShutdownReport = { completed: [], failed: [], timedOut: [] }
    for (const entry of this.#entries.toReversed()) {
      report[await this.#dispose(entry, deadline - this.#now())].push(entry.name)
    }
    return report
  }

  /** Past the deadline a disposer is still called: what it does at once, like ending a process, still happens. */
  async #dispose({ name, dispose }: ShutdownEntry, remainingMs: number): Promise<Outcome> {
    let completion: unknown
    try {
      completion = dispose()
    } catch (thrown) {
      this.#report(name, thrown)
      return 'failed'
    }
    const outcome = Promise.resolve(completion).then(
      (): Outcome => 'completed',
      (error): Outcome => {
        this.#report(name, error)
        return 'failed'
      },
    )
    if (remainingMs <= 0) return 'timedOut'

    return withTimeLimit(outcome, remainingMs, () => 'timedOut')
  }

  #report(name: string, error: unknown): void {
    try {
      this.#reportError(name, error)
    } catch {
      // A reporter that fails must not keep the others from being disposed.
    }
  }
}

let registry: ShutdownRegistry | undefined

export function getShutdownRegistry(): ShutdownRegistry {
  registry ??= new ShutdownRegistry(steadyNow, (name, error) => log.warn(`${name} did not end properly:`, error))
  return registry
}
