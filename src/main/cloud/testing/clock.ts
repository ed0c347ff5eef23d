import { syncBuiltinESMExports } from 'node:module'
import promises from 'node:timers/promises'

/** Heartbeats and retries of minutes take seconds. */
const SPEED = 50

const trueNow = Date.now
const trueMonotonic = performance.now.bind(performance)
const startedAt = { wall: trueNow(), monotonic: trueMonotonic() }
let offset = 0

/** Sets the clock on the wall, as a person or the operating system does. */
export function moveClock(milliseconds: number): void {
  offset += milliseconds
}

/** Makes time pass faster for the whole process, and lets its clock be wrong. */
export function hurryTime(): void {
  const passed = () => (trueMonotonic() - startedAt.monotonic) * SPEED
  const wallNow = () => Math.round(startedAt.wall + passed() + offset)
  globalThis.Date = class extends Date {
    constructor(...values: [] | [number | string | Date]) {
      super(values.length === 0 ? wallNow() : (values[0] as number))
    }
    static override now = wallNow
  } as DateConstructor
  Object.defineProperty(performance, 'now', { value: passed })

  const { setTimeout: trueTimeout, setInterval: trueInterval } = globalThis
  const hurried =
    (timer: typeof trueTimeout) =>
    (work: () => void, delay?: number, ...values: unknown[]) =>
      timer(work, (delay ?? 0) / SPEED, ...(values as []))
  globalThis.setTimeout = hurried(trueTimeout) as typeof trueTimeout
  globalThis.setInterval = hurried(trueInterval as unknown as typeof trueTimeout) as unknown as typeof trueInterval
  const truePause = promises.setTimeout
  promises.setTimeout = ((delay, ...rest) => truePause((delay ?? 0) / SPEED, ...rest)) as typeof truePause
  syncBuiltinESMExports()
}
