import { type ChildProcess, fork } from 'node:child_process'
import { createRequire } from 'node:module'
import { constants, setPriority } from 'node:os'
import { join } from 'node:path'
import type { Heard, Job, Report } from './messages.ts'

const WORKER = join(import.meta.dirname, 'worker.ts')
const BINDING = `@fugood/node-whisper-${process.platform}-${process.arch}`

export class WhisperEnded extends Error {}

/** The builds for this machine; the one for graphics cards does without one too, but not without its drivers. */
function bindings(): string[] {
  const require = createRequire(import.meta.url)
  return [`${BINDING}-vulkan`, BINDING].filter((name) => {
    try {
      return Boolean(require.resolve(name))
    } catch {
      return false
    }
  })
}

export interface WhisperProcess {
  readonly hasEnded: boolean
  readonly usesGraphicsCard: boolean
  transcribe(job: Omit<Job, 'id'>): Promise<Heard>
  end(): void
}

/** Loads a model; previews give way to everything else on the machine. */
export async function startWhisper(
  file: string,
  { givesWay = false, builds = bindings() } = {},
): Promise<WhisperProcess> {
  let failure = new Error('Whisper has no build for this system')
  for (const binding of builds) {
    try {
      return await start(file, binding, givesWay)
    } catch (thrown) {
      failure = thrown as Error
    }
  }
  throw failure
}

async function start(file: string, binding: string, givesWay: boolean): Promise<WhisperProcess> {
  const child = fork(WORKER, [file, binding], { serialization: 'advanced', stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })
  if (givesWay && child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL)
  const said = listen(child)
  const waiting = new Map<number, { resolve(heard: Heard): void; reject(error: Error): void }>()
  const loaded = Promise.withResolvers<void>()
  let hasEnded = false
  let last = 0

  child.on('message', (report: Report) => {
    if (report.kind === 'loaded') return loaded.resolve()
    const job = waiting.get(report.id)
    waiting.delete(report.id)
    if (report.kind === 'heard') job?.resolve(report.heard)
    else job?.reject(new Error('Whisper could not transcribe this recording'))
  })
  const onEnd = (cause: string) => {
    hasEnded = true
    const failure = new WhisperEnded(cause)
    loaded.reject(failure)
    for (const { reject } of waiting.values()) reject(failure)
    waiting.clear()
  }
  child.on('error', ({ message }) => onEnd(message))
  child.on('exit', (code, signal) => onEnd(`Whisper ended (${signal ?? code}): ${said.lastFault()}`))
  await loaded.promise

  return {
    get hasEnded() {
      return hasEnded
    },
    usesGraphicsCard: said.usesGraphicsCard(),
    transcribe: (job) =>
      new Promise((resolve, reject) => {
        if (hasEnded) return reject(new WhisperEnded('Whisper has ended'))
        const id = ++last
        waiting.set(id, { resolve, reject })
        child.send({ ...job, id })
      }),
    end() {
      hasEnded = true
      child.kill('SIGKILL')
    },
  }
}

/** The library tells on standard error what it does; most of it is of no interest. */
function listen(child: ChildProcess) {
  let text = ''
  child.stderr?.setEncoding('utf8').on('data', (part: string) => {
    text = (text + part).slice(-20_000)
  })
  return {
    usesGraphicsCard: () => /using (?!CPU|BLAS)\S+ backend/.test(text),
    lastFault: () =>
      text
        .split('\n')
        .findLast((line) => /fail|error|invalid|bad/i.test(line))
        ?.trim() ?? 'no reason given',
  }
}
