import { parentPort, workerData } from 'node:worker_threads'
import { loadForeignFunctions } from '../foreign-functions.ts'

/**
 * What a correction and the shortest word typed behind it may take. Nobody who types takes a keyboard that is dead
 * for a second for a broken one.
 */
const LONGEST_HOLD_MS = 1000

export interface KeyHolder {
  /** A connection for this thread alone. */
  display: unknown
  /** While this window is there, the display keeps the user's keys and clicks. */
  window: number
}

// A thread of its own: the one that holds the keys may be busy for any time, and then nobody could type or click.
const { display, window } = workerData as KeyHolder
const x11 = loadForeignFunctions().load('libX11.so.6')
const unmap = x11.func('int XUnmapWindow(void *display, unsigned long window)')
const synchronise = x11.func('int XSync(void *display, int discard)')
let timer: NodeJS.Timeout | undefined

parentPort?.on('message', (isHolding: boolean) => {
  clearTimeout(timer)
  if (!isHolding) return
  timer = setTimeout(() => {
    unmap(display, window)
    synchronise(display, 0)
  }, LONGEST_HOLD_MS)
})
