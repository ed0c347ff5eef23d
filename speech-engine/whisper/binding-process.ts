import { type ForkOptions, fork } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { BYTES_PER_SECOND } from '../loudness.ts'
import type { Report } from './binding-worker.ts'
import { findLanguages } from './language-choice.ts'
import {
  giveWay,
  type Heard,
  type Job,
  listen,
  promptFor,
  type StartOptions,
  WhisperEnded,
  type WhisperProcess,
} from './whisper-process.ts'

const WORKER = join(import.meta.dirname, 'binding-worker.ts')
const NAME = `@fugood/node-whisper-${process.platform}-${process.arch}`

/** These builds tell how sure they are of a language only there. */
const LANGUAGE = /auto-detected language: (\w+) \(p = ([\d.]+)\)/g

/** Ready builds of Whisper from npm: with Metal on a Mac, with Vulkan elsewhere, and slow ones without a graphics card. */
export function bindings(): { plain?: string; vulkan?: string } {
  const require = createRequire(import.meta.url)
  const ifInstalled = (name: string) => {
    try {
      require.resolve(name)
      return name
    } catch {
      return undefined
    }
  }
  return { plain: ifInstalled(NAME), vulkan: ifInstalled(`${NAME}-vulkan`) }
}

let card: Promise<boolean> | undefined

/** Whisper counts the devices before it reads its model, so that an empty one will do. */
export function findsGraphicsCard(binding: string): Promise<boolean> {
  card ??= (async () => {
    // A bad driver may hang.
    const child = launch(devNull, binding, { timeout: 5_000, killSignal: 'SIGKILL' })
    const said = listen(child)
    await once(child, 'close')
    return Number(/devices\s*=\s*(\d+)/.exec(said.text())?.[1]) > 1
  })().catch(() => false)
  return card
}

const launch = (file: string, binding: string, options: ForkOptions = {}) =>
  fork(WORKER, [file, binding], { ...options, serialization: 'advanced', stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })

export const startBinding =
  (binding: string) =>
  async (file: string, { givesWay, signal }: StartOptions): Promise<WhisperProcess> => {
    const child = launch(file, binding, { signal, killSignal: 'SIGKILL' })
    if (givesWay) giveWay(child)
    const said = listen(child)
    const waiting = new Map<number, { resolve(heard: Heard): void; reject(error: Error): void }>()
    const loaded = Promise.withResolvers<void>()
    let hasEnded = false
    let last = 0

    let usesGraphicsCard = false
    const end = () => {
      hasEnded = true
      child.kill('SIGKILL')
    }

    child.on('message', (report: Report) => {
      if (report.kind === 'loaded') return loaded.resolve()
      const job = waiting.get(report.id)
      waiting.delete(report.id)
      if (report.kind === 'heard') return job?.resolve(report.heard)
      const cause = 'Whisper could not transcribe this recording'
      if (!usesGraphicsCard) return job?.reject(new Error(cause))
      // A card that was lost, as after sleep, is found again by a new process only.
      end()
      job?.reject(new WhisperEnded(cause))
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
    const send = (job: Job) =>
      new Promise<Heard>((resolve, reject) => {
        if (hasEnded) throw new WhisperEnded('Whisper has ended')
        const id = ++last
        waiting.set(id, { resolve, reject })
        child.send({ ...job, prompt: promptFor(job, job.language), id })
      })
    const languageOf = async (job: Job) => {
      const { language: likeliest = 'en' } = await send(job)
      // What it has told before the answer may be read behind it.
      await setImmediate()
      const likelihood = [...said.text().matchAll(LANGUAGE)].findLast(([, language]) => language === likeliest)?.[2]
      const likelihoods = { [likeliest]: Number(likelihood ?? 0) }
      const seconds = job.pcm.length / BYTES_PER_SECOND
      const [found] = findLanguages([{ likelihoods, seconds }], job.languages, job.isPartial)
      return { language: found?.language ?? likeliest, certainty: found?.certainty }
    }
    await loaded.promise
    usesGraphicsCard = /using (?!CPU|BLAS)\S+ backend/.test(said.text())

    return {
      get hasEnded() {
        return hasEnded
      },
      usesGraphicsCard,
      async transcribe(job, caller) {
        caller.throwIfAborted()
        // Nothing else stops it.
        caller.addEventListener('abort', end)
        try {
          if (job.language !== 'auto') return await send(job)
          const found = await languageOf(job)
          return { ...(await send({ ...job, language: found.language })), ...found }
        } finally {
          caller.removeEventListener('abort', end)
        }
      },
      end,
    }
  }
