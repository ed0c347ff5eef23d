import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { NO_READER, type Reading } from './reading.ts'

const READER = join(import.meta.dirname, 'windows-reader.ts')

let reader: ChildProcess | null = null

/** Ahead of the first question, so that the first words aren't missed. */
export function startWindowsReader(script = READER): ChildProcess {
  if (reader) return reader
  const started = fork(script, { execArgv: [], windowsHide: true })
  const leave = () => {
    if (reader === started) reader = null
  }
  started.on('error', leave).on('exit', leave)
  reader = started
  return started
}

export async function readWindowsField(script?: string): Promise<Reading> {
  const asked = startWindowsReader(script)
  const ended = new AbortController()
  const end = () => ended.abort()
  asked.once('exit', end).once('error', end)
  try {
    asked.send('read')
    const [answer] = await once(asked, 'message', { signal: ended.signal })
    return answer as Reading
  } catch {
    return asked.pid === undefined ? NO_READER : { available: false, reason: 'reader-ended' }
  } finally {
    asked.off('exit', end).off('error', end)
  }
}

export function stopWindowsReader(): void {
  reader?.kill()
  reader = null
}
