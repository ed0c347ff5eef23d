/**
 * Hears the desktop's keys and mouse, and writes each as a line to standard output until it is killed. A process of its
 * own: on a Mac each key of every program waits until the main thread of the process that hears it is free, and
 * Windows tells a process that records sound of no key in its own windows.
 */
import { writeSync } from 'node:fs'
import { isMainThread, Worker } from 'node:worker_threads'
import { type HookEventName, listenToDesktop } from './desktop-input.ts'
import { loadForeignFunctions } from './foreign-functions.ts'

const STANDARD_OUTPUT = 1
/** A mouse may tell of a thousand a second. */
const MOVES_EVERY_MS = 16
const CORE_FOUNDATION = '/System/Library/Frameworks/CoreFoundation.framework/CoreFoundation'

if (isMainThread) {
  new Worker(process.argv[1] as string)
  // It is there for the system's questions alone, which only this loop answers. It never returns.
  if (process.platform === 'darwin') loadForeignFunctions().load(CORE_FOUNDATION).func('void CFRunLoopRun()')()
} else {
  // Nobody may be there any more to hear of it. To end the thread alone would leave the rest running.
  process.on('uncaughtException', () => process.kill(process.pid, 'SIGKILL'))
  listenToDesktop(tell)
}

let move: { event: unknown; timer: NodeJS.Timeout } | undefined

function tell(name: HookEventName, event: unknown): void {
  if (name === 'mousemove') {
    if (move) move.event = event
    else move = { event, timer: setTimeout(tellOfMove, MOVES_EVERY_MS) }
    return
  }
  tellOfMove()
  write(name, event)
}

function tellOfMove(): void {
  if (!move) return
  clearTimeout(move.timer)
  write('mousemove', move.event)
  move = undefined
}

function write(name: HookEventName, event: unknown): void {
  writeSync(STANDARD_OUTPUT, `${JSON.stringify([name, event])}\n`)
}
