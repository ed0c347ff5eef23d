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
const STANDARD_ERROR = 2
/** A mouse may tell of a thousand a second. */
const MOVES_EVERY_MS = 16
const FRAMEWORKS = '/System/Library/Frameworks'
const ACCESS_LOOK_MS = 200

if (isMainThread) {
  new Worker(process.argv[1] as string)
  // It is there for the system's questions alone, which only this loop answers. It never returns.
  if (process.platform === 'darwin') systemFunction('CoreFoundation', 'void CFRunLoopRun()')()
} else {
  process.on('uncaughtException', ({ message }) => {
    writeSync(STANDARD_ERROR, `${message}\n`)
    end()
  })
  if (process.platform === 'darwin') endWithoutAccess()
  listenToDesktop(tell)
  // From here on it hears.
  writeSync(STANDARD_OUTPUT, '\n')
}

/** To end the thread alone would leave the rest running. */
function end(): void {
  process.kill(process.pid, 'SIGKILL')
}

/**
 * When accessibility access is taken away, a Mac goes on handing each key and click to the hook but takes none back:
 * nobody could type or click any more before a restart. And the hook itself would ask for access at each start.
 */
function endWithoutAccess(): void {
  const isTrusted = systemFunction('ApplicationServices', 'bool AXIsProcessTrusted()')
  const look = () => {
    if (!isTrusted()) end()
  }
  look()
  setInterval(look, ACCESS_LOOK_MS)
}

function systemFunction(framework: string, declaration: string) {
  return loadForeignFunctions().load(`${FRAMEWORKS}/${framework}.framework/${framework}`).func(declaration)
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
  try {
    writeSync(STANDARD_OUTPUT, `${JSON.stringify([name, event])}\n`)
  } catch {
    // The program has gone. An error thrown into the hook would be reported as a crash.
    end()
  }
}
