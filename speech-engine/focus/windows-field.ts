import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { NO_READER, type Reading } from './reading.ts'

const READER = join(import.meta.dirname, 'windows-reader.ts')
/** After that it is frozen. */
const START_MS = 30_000

let reader: ChildProcess | null = null
/** Starting takes a busy machine longer than anybody waits for an answer. */
const ready = new WeakSet<ChildProcess>()

/** Ahead of the first question, so that the first words aren't missed. */
export function startWindowsReader(script = READER): ChildProcess {
  if (reader) return reader
  const started = fork(script, { execArgv: [], windowsHide: true })
  const leave = () => {
    if (reader === started) reader = null
  }
  started.on('error', leave).on('exit', leave)
  const patience = setTimeout(() => started.kill(), START_MS).unref()
  started.once('message', () => {
    clearTimeout(patience)
    ready.add(started)
  })
  reader = started
  return started
}

/** Once nobody waits any more, `late` says so. */
export async function readWindowsField(late: AbortSignal, script?: string): Promise<Reading> {
  const asked = startWindowsReader(script)
  const ended = new AbortController()
  const end = () => ended.abort()
  asked.once('exit', end).once('error', end)
  const signal = AbortSignal.any([late, ended.signal])
  try {
    if (!ready.has(asked)) await once(asked, 'message', { signal })
    asked.send('read')
    // It would answer the next question with what it says to this one.
    late.addEventListener('abort', stopWindowsReader)
    const [answer] = await once(asked, 'message', { signal })
    return answer as Reading
  } catch {
    return asked.pid === undefined ? NO_READER : { available: false, reason: 'reader-ended' }
  } finally {
    asked.off('exit', end).off('error', end)
    late.removeEventListener('abort', stopWindowsReader)
  }
}

export function stopWindowsReader(): void {
  reader?.kill()
  reader = null
}
