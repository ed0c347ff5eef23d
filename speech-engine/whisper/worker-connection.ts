import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import {
  giveWay,
  type Job,
  listen,
  promptFor,
  type StartOptions,
  UnreadableModel,
  WhisperEnded,
} from './whisper-process.ts'

const FOLDER = join(import.meta.dirname, `../../dist/whisper/${process.platform}-${process.arch}`)
const PROGRAM = join(FOLDER, process.platform === 'win32' ? 'whisper-worker.exe' : 'whisper-worker')
/** How `worker/main.cpp` ends when it can't read the model. */
const UNREADABLE = 3

export const isWorkerBuilt = () => existsSync(PROGRAM)

/** Starts our own build with a model, and puts one question after the other to it. */
export async function openWorker(
  file: string,
  { givesWay, signal }: StartOptions,
  [program = PROGRAM, ...values]: string[] = [],
) {
  // It loads the libraries that lie in its folder. Its threads soon stop spinning when other programs need the processor.
  const env = { ...process.env, GOMP_SPINCOUNT: '10000' }
  const child = spawn(program, values, { cwd: FOLDER, env, windowsHide: true, signal, killSignal: 'SIGKILL' })
  if (givesWay) giveWay(child)
  const said = listen(child)
  let hasEnded = false
  let processorMs = 0
  let waiting: PromiseWithResolvers<string> | null = null
  const answer = () => {
    waiting = Promise.withResolvers()
    return waiting.promise
  }
  const onEnd = (failure: Error) => {
    hasEnded = true
    waiting?.reject(failure)
  }
  child.on('error', ({ message }) => onEnd(new WhisperEnded(message)))
  child.on('close', (code, signal) => {
    const cause = `Whisper ended (${signal ?? code}): ${said.lastFault()}`
    onEnd(code === UNREADABLE ? new UnreadableModel(cause) : new WhisperEnded(cause))
  })
  child.stdin.on('error', () => {})
  createInterface({ input: child.stdout }).on('line', (line) => waiting?.resolve(line))

  const startedAt = performance.now()
  const path = Buffer.from(file)
  child.stdin.write(Buffer.concat([integers(path.length), path]))
  const { usesGraphicsCard } = JSON.parse(await answer())
  const loadMs = performance.now() - startedAt

  const end = () => {
    hasEnded = true
    child.kill('SIGKILL')
  }
  return {
    usesGraphicsCard: usesGraphicsCard as boolean,
    hasEnded: () => hasEnded,
    processorMs: () => processorMs,
    end,
    /** The words, or with "auto" the likelihood of each language. */
    async ask(job: Job, language: string, window: number): Promise<unknown> {
      if (hasEnded) throw new WhisperEnded('Whisper has ended')
      const { pcm, threads } = job
      const texts = [language, promptFor(job, language)].map((text) => Buffer.from(text))
      const sizes = [...texts, pcm].map(({ length }) => length)
      child.stdin.write(Buffer.concat([integers(threads, window, ...sizes), ...texts, pcm]))
      // Whisper writes letters in pieces, and sometimes only a part of one.
      const { processorMs: total, ...heard } = JSON.parse((await answer()).replaceAll('\ufffd', ''))
      processorMs = total ?? processorMs
      if (!heard.segments && !heard.languages) throw new Error('Whisper could not transcribe this recording')
      return heard
    },
    /** For a question whose answer nobody wants any more. Ends the process unless what it returns is called in time. */
    callOff(): () => void {
      child.stdin.write(integers(0, 0, 0, 0, 0))
      // It stops only between its larger steps. When that takes longer than a new start, the new start is quicker.
      const patience = setTimeout(end, loadMs)
      return () => clearTimeout(patience)
    },
  }
}

const integers = (...values: number[]) => Buffer.from(Int32Array.from(values).buffer)
