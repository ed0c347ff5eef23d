import { BYTES_PER_SECOND } from '../loudness.ts'
import { utterancesOf } from '../utterances.ts'
import { isDoubtful, isForeign, isTooMuch, sureness } from './doubt.ts'
import { findLanguages, type LanguageFound, type Likelihoods, rememberLanguage } from './language-choice.ts'
import { type Heard, type Job, joined, later, type StartOptions, type WhisperProcess } from './whisper-process.ts'
import { openWorker } from './worker-connection.ts'

const FRAMES_PER_SECOND = 50
const WHOLE_WINDOW = 1500
/** Its models know nothing shorter than the whole: with a much shorter one they repeat themselves and lose words. */
const LEAST_WINDOW = 1000
const ROOM = 250
const LEAST_WINDOW_FOR_LANGUAGE = 300
const ROOM_FOR_LANGUAGE = 50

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
export async function startWorker(file: string, options: StartOptions, command?: string[]): Promise<WhisperProcess> {
  const worker = await openWorker(file, options, command)
  let last: Promise<unknown> = Promise.resolve()

  async function likelihoodsIn(job: Job): Promise<Likelihoods> {
    return ((await worker.ask(job, 'auto', windowToFindLanguage(job.pcm))) as { languages: Likelihoods }).languages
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
    const heard = (await worker.ask(job, language, window)) as Heard
    caller.throwIfAborted()
    const mayBeBetter = window !== 0 && !options.givesWay && (isDoubtful(heard) || isTooMuch(heard, job.pcm))
    return mayBeBetter ? ((await worker.ask(job, language, 0)) as Heard) : heard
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
    let spareWorker = () => {}
    const callOff = () => {
      spareWorker = worker.callOff()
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
      spareWorker()
      caller.removeEventListener('abort', callOff)
    }
  }

  return {
    get hasEnded() {
      return worker.hasEnded()
    },
    usesGraphicsCard: worker.usesGraphicsCard,
    get processorMs() {
      return worker.processorMs()
    },
    transcribe(job, caller) {
      // One recording after the other.
      const heard = last.then(() => transcribe(job, caller))
      last = heard.catch(() => {})
      return heard
    },
    end: worker.end,
  }
}
