import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { NO_READER, type Reading } from './reading.ts'

const SCRIPT = join(import.meta.dirname, 'windows-field.ps1')
/** UI Automation wants to be asked from a thread without windows: "-MTA". */
const POWERSHELL = ['powershell.exe', '-NoLogo', '-NoProfile', '-NonInteractive', '-MTA', '-ExecutionPolicy', 'Bypass']

interface Reader {
  script: ChildProcess | null
  /** Missing until the script has started, which takes longer than anybody waits. */
  socket?: Socket
  answers?: AsyncIterator<string>
  hasFailed: boolean
}

let reader: Reader | null = null

/** A script that keeps running asks UI Automation. */
export async function readWindowsField(command = [...POWERSHELL, '-File', SCRIPT, '-Port']): Promise<Reading> {
  reader ??= start(command)
  if (reader.hasFailed) {
    reader = null
    return NO_READER
  }
  if (!reader.socket || !reader.answers) return { available: false, reason: 'starting' }
  reader.socket.write('\n')
  const { value, done } = await reader.answers.next()
  if (!done) return JSON.parse(value)
  reader = null
  return { available: false, reason: 'reader-ended' }
}

export function stopWindowsReader(): void {
  reader?.socket?.destroy()
  reader?.script?.kill()
  reader = null
}

function start([program = '', ...values]: string[]): Reader {
  const started: Reader = { script: null, hasFailed: false }
  const fail = () => {
    started.hasFailed = true
    server.close()
  }
  const server = createServer((socket) => {
    server.close()
    socket.on('error', () => {})
    started.answers = createInterface({ input: socket })[Symbol.asyncIterator]()
    started.socket = socket
  }).listen(0, '127.0.0.1')
  once(server, 'listening').then(() => {
    const { port } = server.address() as AddressInfo
    started.script = spawn(program, [...values, String(port)], { stdio: 'ignore', windowsHide: true })
    started.script.on('error', fail)
    started.script.on('exit', () => started.socket ?? fail())
  }, fail)
  return started
}
