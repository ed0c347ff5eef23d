import { availableParallelism, cpus } from 'node:os'
import type { WhisperProcess } from './whisper-process.ts'

const SAMPLE_MS = 1000
/** The system counts in steps of some milliseconds. */
const LEAST_MS = 100

/** In milliseconds of all processors since the machine's start. */
function processorTime() {
  let busy = 0
  let all = 0
  for (const { times } of cpus()) {
    const used = times.user + times.nice + times.sys + times.irq
    busy += used
    all += used + times.idle
  }
  return { busy, all }
}

/**
 * Knows how many processors other programs leave free. Whisper's threads wait for each other after every
 * small step: a single one that doesn't get a processor holds up all others.
 */
export class FreeProcessors {
  #last = processorTime()
  #takenByOthers = 0
  #running = 0

  constructor() {
    setInterval(() => this.#running === 0 && this.#look(0), SAMPLE_MS).unref()
  }

  count(): number {
    if (this.#running === 0) this.#look(0)
    return freeOf(cpus().length, availableParallelism(), this.#takenByOthers)
  }

  /** For own work, which takes no processor from itself. */
  async during<Result>(whisper: WhisperProcess, work: () => Promise<Result>): Promise<Result> {
    const before = whisper.processorMs
    this.#running++
    try {
      return await work()
    } finally {
      const after = whisper.processorMs
      if (--this.#running === 0 && before !== undefined && after !== undefined) this.#look(after - before)
      else this.#last = processorTime()
    }
  }

  #look(ownMs: number): void {
    const now = processorTime()
    const passed = now.all - this.#last.all
    if (passed < LEAST_MS * cpus().length) return
    this.#takenByOthers = (Math.max(0, now.busy - this.#last.busy - ownMs) / passed) * cpus().length
    this.#last = now
  }
}

/** At least one, of those that the program may use. */
export const freeOf = (all: number, allowed: number, taken: number) =>
  Math.max(1, Math.min(allowed, Math.round(all - taken)))
