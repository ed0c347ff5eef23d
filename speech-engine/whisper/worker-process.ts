import { execFile, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { BYTES_PER_SECOND } from '../loudness.ts'
import { utterancesOf } from '../utterances.ts'
import { isDoubtful, isForeign, sureness } from './doubt.ts'
import { findLanguages, type LanguageFound, type Likelihoods, rememberLanguage } from './language-choice.ts'
import {
  giveWay,
  type Heard,
  type Job,
  joined,
  later,
  listen,
  promptFor,
  type StartOptions,
  UnreadableModel,
  WhisperEnded,
  type WhisperProcess,
} from './whisper-process.ts'

const FOLDER = join(import.meta.dirname, `../../dist/whisper/${process.platform}-${process.arch}`)
const PROGRAM = join(FOLDER, process.platform === 'win32' ? 'whisper-worker.exe' : 'whisper-worker')
/** How `worker/main.cpp` ends when it can't read the model. */
const UNREADABLE = 3

const FRAMES_PER_SECOND = 50
const WHOLE_WINDOW = 1500
/** Its models know nothing shorter than the whole: with a much shorter one they repeat themselves and lose words. */
const LEAST_WINDOW = 1000
const ROOM = 250
const LEAST_WINDOW_FOR_LANGUAGE = 300
const ROOM_FOR_LANGUAGE = 50

export const isWorkerBuilt = () => existsSync(PROGRAM)
/** `scripts/build-whisper.mjs` makes it there. */
export const isWorkerBeingBuilt = () => existsSync(`${FOLDER}.new`)

/** Seconds for a piece of work as Whisper does it, or undefined without our own build. */
export async function measureProcessor(threads: number): Promise<number | undefined> {
  const { promise, resolve } = Promise.withResolvers<string>()
  execFile(PROGRAM, ['measure', String(threads)], { cwd: FOLDER, timeout: 3_000, windowsHide: true }, (_, output) =>
    resolve(output),
  )
  return Number.parseFloat(await promise) || undefined
}

const framesOf = (pcm: Uint8Array) => Math.ceil((pcm.length / BYTES_PER_SECOND) * FRAMES_PER_SECOND)

/** Whisper listens to 30 s however short the recording is, unless told otherwise; 0 stands for all of it. */
function windowFor(pcm: Uint8Array): number {
  const frames = framesOf(pcm) + ROOM
  return frames < WHOLE_WINDOW ? Math.max(LEAST_WINDOW, frames) : 0
}

/** The language is heard in less than the words. */
const windowToFindLanguage = (pcm: Uint8Array) =>
  Math.min(WHOLE_WINDOW, Math.max(LEAST_WINDOW_FOR_LANGUAGE, framesOf(pcm) + ROOM_FOR_LANGUAGE))

interface Part extends LanguageFound {
  sound: Uint8Array[]
}

/** Whisper as our own build runs it: fast without a graphics card. */
export async function startWorker(
  file: string,
  { givesWay, signal }: StartOptions,
  [program = PROGRAM, ...values]: string[] = [],
): Promise<WhisperProcess> {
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
  let last: Promise<unknown> = Promise.resolve()

  async function send(job: Job, language: string, window: number): Promise<unknown> {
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
  }

  async function likelihoodsIn(job: Job): Promise<Likelihoods> {
    return ((await send(job, 'auto', windowToFindLanguage(job.pcm))) as { languages: Likelihoods }).languages
  }

  /** The language may change from one sentence to the next, and Whisper writes down only one at a time. */
  async function partsOf(job: Job, caller: AbortSignal): Promise<Part[]> {
    const utterances = []
    for (const pcm of utterancesOf(Buffer.from(job.pcm.buffer, job.pcm.byteOffset, job.pcm.length))) {
      const likelihoods = await likelihoodsIn({ ...job, pcm })
      caller.throwIfAborted()
      utterances.push({ pcm, likelihoods, seconds: pcm.length / BYTES_PER_SECOND })
    }
    const parts: Part[] = []
    for (const { pcm, language, certainty, rival } of findLanguages(utterances, job.languages, job.isPartial)) {
      const last = parts.at(-1)
      if (last?.language === language) last.sound.push(pcm)
      else parts.push({ language, certainty, sound: [pcm], ...(utterances.length === 1 && { rival }) })
    }
    return parts
  }

  async function hear(job: Job, language: string, caller: AbortSignal): Promise<Heard> {
    const window = job.listensLonger ? 0 : windowFor(job.pcm)
    const heard = (await send(job, language, window)) as Heard
    caller.throwIfAborted()
    const mayBeBetter = window !== 0 && !givesWay && isDoubtful(heard)
    return mayBeBetter ? ((await send(job, language, 0)) as Heard) : heard
  }

  /** Where the sound alone doesn't tell, the language whose words fit it better. */
  async function hearPart(job: Job, { language, certainty, rival }: Part, caller: AbortSignal): Promise<Heard> {
    const heard = { ...(await hear(job, language, caller)), language, certainty }
    if (!rival || !(rival.isClose || isForeign(heard))) return heard
    // The words of a preview are heard again.
    if (job.isPartial) return { ...heard, certainty: 0 }
    const other = await hear(job, rival.language, caller)
    if (Math.log(rival.odds) + sureness(other) <= sureness(heard)) return heard
    rememberLanguage(rival.language)
    return { ...other, language: rival.language, certainty }
  }

  async function transcribe(job: Job, caller: AbortSignal): Promise<Heard> {
    caller.throwIfAborted()
    let patience: NodeJS.Timeout | undefined
    const callOff = () => {
      child.stdin.write(integers(0, 0, 0, 0, 0))
      // It stops only between its larger steps. When that takes longer than a new start, the new start is quicker.
      patience = setTimeout(end, loadMs)
    }
    caller.addEventListener('abort', callOff)
    try {
      if (job.language !== 'auto') return { ...(await hear(job, job.language, caller)), language: job.language }
      const heard: Heard[] = []
      let startMs = 0
      for (const part of await partsOf(job, caller)) {
        const pcm = Buffer.concat(part.sound)
        const words = await hearPart({ ...job, pcm }, part, caller)
        caller.throwIfAborted()
        heard.push(later(words, startMs))
        startMs += (pcm.length / BYTES_PER_SECOND) * 1000
      }
      return joined(heard)
    } finally {
      clearTimeout(patience)
      caller.removeEventListener('abort', callOff)
    }
  }

  const end = () => {
    hasEnded = true
    child.kill('SIGKILL')
  }

  return {
    get hasEnded() {
      return hasEnded
    },
    isOutdated: false,
    usesGraphicsCard,
    get processorMs() {
      return processorMs
    },
    transcribe(job, caller) {
      // One recording after the other.
      const heard = last.then(() => transcribe(job, caller))
      last = heard.catch(() => {})
      return heard
    },
    end,
  }
}

const integers = (...values: number[]) => Buffer.from(Int32Array.from(values).buffer)
