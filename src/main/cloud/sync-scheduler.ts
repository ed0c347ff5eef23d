interface SchedulerOptions {
  /** From the first change of a burst to the run that sends all of it. */
  flushDelayMs: number
  pullDelayMs: number
  heartbeatMs: number
  run(kind: 'flush' | 'pull'): Promise<unknown>
  onHeartbeat(): void
}

type Timer = ReturnType<typeof setTimeout>

/** The timers of syncing. None of them keeps the program alive. */
export class SyncScheduler {
  readonly #options: SchedulerOptions
  readonly #pending = new Map<'flush' | 'pull', Timer>()
  readonly #lastRuns = new Map<'flush' | 'pull', Promise<unknown>>()
  #heartbeat: Timer | undefined

  constructor(options: SchedulerOptions) {
    this.#options = options
  }

  scheduleFlush(delayMs = this.#options.flushDelayMs): void {
    this.#schedule('flush', delayMs)
  }

  schedulePull(delayMs = this.#options.pullDelayMs): void {
    this.#schedule('pull', delayMs)
  }

  startHeartbeat(): void {
    this.stop()
    this.#heartbeat = setInterval(this.#options.onHeartbeat, this.#options.heartbeatMs).unref()
  }

  stop(): void {
    clearInterval(this.#heartbeat)
    this.#heartbeat = undefined
    for (const timer of this.#pending.values()) clearTimeout(timer)
    this.#pending.clear()
  }

  /**
   * The first request fixes the time; those that follow it are part of the same run. So are all that come while the run
   * before is not over, which may wait for minutes behind the first upload of years of records.
   */
  #schedule(kind: 'flush' | 'pull', delayMs: number): void {
    if (this.#pending.has(kind)) return
    const start = async () => {
      await this.#lastRuns.get(kind)
      if (this.#pending.get(kind) !== timer) return
      this.#pending.delete(kind)
      this.#lastRuns.set(kind, this.#options.run(kind))
    }
    const timer = setTimeout(start, delayMs).unref()
    this.#pending.set(kind, timer)
  }
}
