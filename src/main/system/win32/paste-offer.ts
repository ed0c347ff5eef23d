import { extname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { causeOf } from '../../../shared/errors.ts'
import { getLogger } from '../logger.ts'
import type { PasteWatch } from '../x11/paste-watch.ts'
import { withWindowsLineBreaks } from './clipboard.ts'
import type { PasteNews, PasteOrder } from './paste-thread.ts'

/** Starting the thread takes a while on a busy machine; without it the text is copied as usual. */
const OFFER_PATIENCE_MS = 1000
const OWNER_PATIENCE_MS = 10_000
const LOOK_EVERY_MS = 10
/** The build makes a script of its own of it. */
const THREAD = new URL(`./paste-thread${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)
const log = getLogger('win32-paste-offer')

interface PasteThread {
  worker: Worker
  ready: Promise<void>
}
let thread: PasteThread | undefined

/** Ahead of the first paste. Answers when the next one can be watched, or never will be. */
export async function warmUpPasteOffers(): Promise<void> {
  if (process.platform === 'win32') await runThread().ready
}

function runThread(): PasteThread {
  thread ??= startThread()
  return thread
}

/** Copies a text so that its fetching can be seen. Null off Windows, and when nothing was copied. */
export async function offerOnWindows(text: string): Promise<PasteWatch | null> {
  if (process.platform !== 'win32') return null
  const { worker } = runThread()
  const claim = new Int32Array(new SharedArrayBuffer(4))
  const { promise: offered, resolve } = Promise.withResolvers<void>()
  let wasSent = false
  let wasSeenBefore = false
  let isTaken = false
  const listen = (news: PasteNews) => {
    if (news.kind === 'ready') return
    if (news.kind === 'offered') resolve()
    else if (wasSent && news.isTarget) isTaken = true
    else wasSeenBefore = true
  }
  worker.on('message', listen)
  const order: PasteOrder = { text: withWindowsLineBreaks(text), claim }
  worker.postMessage(order)
  await Promise.race([offered, pause(OFFER_PATIENCE_MS)])
  if (Atomics.compareExchange(claim, 0, 0, 2) === 0) {
    worker.off('message', listen)
    return null
  }
  // Before a text can be copied, the program that copied the last one has to hear of it.
  const isLate = pause(OWNER_PATIENCE_MS).then(() => true)
  if (await Promise.race([offered, isLate])) {
    worker.off('message', listen)
    throw new Error('the owner of the clipboard hangs')
  }
  return {
    async keysSent() {
      wasSent = true
    },
    async isTaken(patienceMs) {
      const deadline = performance.now() + patienceMs
      while (!isTaken && !wasSeenBefore && performance.now() < deadline) await pause(LOOK_EVERY_MS)
      // Windows asks for the text once, and gives it to all others by itself.
      return isTaken || (wasSeenBefore ? null : false)
    },
    close: () => void worker.off('message', listen),
  }
}

function startThread(): PasteThread {
  const worker = new Worker(THREAD)
  const { promise: ready, resolve } = Promise.withResolvers<void>()
  worker.once('message', () => {
    worker.unref()
    resolve()
  })
  worker.on('error', (thrown) => log.warn(`Pastes can't be watched: ${causeOf(thrown)}`))
  worker.on('exit', () => {
    thread = undefined
    resolve()
  })
  return { worker, ready }
}
