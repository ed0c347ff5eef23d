import { watchNewWindows } from './x-display.ts'

/**
 * Runs as a process of its own, until the program kills it or ends: while the program starts, it is itself too
 * busy to reach each new window before the window manager gives it the keyboard.
 */
const PAUSE_MS = 0.3
const LOOKS_AT_ONCE = 30

const [className = ''] = process.argv.slice(2)
const freeNewWindows = watchNewWindows(className)
const clock = new Int32Array(new SharedArrayBuffer(4))

process.once('disconnect', () => process.exit())
look()

function look(): void {
  for (let looks = 0; looks < LOOKS_AT_ONCE; looks++) {
    freeNewWindows()
    Atomics.wait(clock, 0, 0, PAUSE_MS)
  }
  setImmediate(look)
}
