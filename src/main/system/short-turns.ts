import { setImmediate } from 'node:timers/promises'

/** How long work in the background may hold up everything else, hotkeys included. */
const LONGEST_TURN_MS = 5

/** Work over years of data awaits the answer after each of its steps, and so gives way every few milliseconds. */
export function takeShortTurns(): () => Promise<void> {
  let startedAt = performance.now()
  return async () => {
    if (performance.now() - startedAt < LONGEST_TURN_MS) return
    await setImmediate()
    startedAt = performance.now()
  }
}
