import { statSync } from 'node:fs'
import { availableParallelism, freemem } from 'node:os'
import { amplified, BYTES_PER_SECOND, prominence } from '../loudness.ts'
import type { HearingOptions, Recogniser, Transcript } from '../recogniser.ts'
import { findPause, withoutLongSilences } from '../silence.ts'
import { hasFewWords, isMadeUp, isMurmur, isReadOut, isSpoken, lettersOf } from './doubt.ts'
import { FreeProcessors } from './free-processors.ts'
import { HeardLanguages } from './heard-languages.ts'
import { rememberLanguage } from './language-choice.ts'
import { startWhisper } from './start-whisper.ts'
import { type Heard, type HeardSegment, later, WhisperEnded, type WhisperProcess } from './whisper-process.ts'

const THREADS = Math.max(1, Math.min(8, availableParallelism()))
/** What the model needs beside its own size. */
const WORKSPACE = 1.3
/** Where the build doesn't tell how sure it is. */
const USUAL_LOGPROB = -0.2
/** Hardly more letters are the same words, written otherwise. */
const MORE = 1.2
const richer = (one: Heard, other: Heard, pcm: Buffer) =>
  lettersOf(other.segments) > MORE * lettersOf(one.segments) && !isMadeUp(other, pcm) ? other : one

/** A word that a recording begins with passes for a noise, unless silence goes before it. */
const SHORT_BYTES = 2 * BYTES_PER_SECOND
const LEAD_MS = 150
const LEAD = Buffer.alloc((LEAD_MS / 1000) * BYTES_PER_SECOND)

/** It looks from the engine's start on: the first words may wait already while the model is loaded. */
const processors = new FreeProcessors()

/** In decibels: steadier than any voice. */
const STEADY = 3

/**
 * A loaded model. Previews run in a second process with the model, as long as there is memory for it:
 * the library hears one recording after the other, and a preview would hold up the words themselves.
 */
export class WhisperModel implements Recogniser {
  readonly name: string
  readonly usesGraphicsCard: boolean
  readonly #file: string
  readonly #hasPreviews: boolean
  #main: Promise<WhisperProcess>
  #previews: Promise<WhisperProcess> | null = null
  #isClosed = false
  readonly #languages = new HeardLanguages()
  #running = 0

  static async load(modelId: string, file: string, hasPreviews: boolean): Promise<WhisperModel> {
    const first = await startWhisper(file, { givesWay: false })
    return new WhisperModel(modelId, file, hasPreviews, first)
  }

  private constructor(modelId: string, file: string, hasPreviews: boolean, first: WhisperProcess) {
    this.name = `Whisper ${modelId}`
    this.#file = file
    this.#hasPreviews = hasPreviews
    this.#main = Promise.resolve(first)
    this.usesGraphicsCard = first.usesGraphicsCard
  }

  async hear(pcm: Buffer, options: HearingOptions): Promise<Transcript> {
    if (prominence(pcm) < STEADY) return { text: '', segments: [] }
    const speech = options.leavesOutSilence ? withoutLongSilences(pcm) : { pcm, timeOf: (moment: number) => moment }
    const isPreview = options.isPartial && this.#hasPreviews
    if (isPreview && !this.#previews && !this.#fitsTwice()) return { text: '', segments: [] }
    this.#running++
    const known = options.language === 'auto' ? this.#languages.languageOf(pcm) : undefined
    if (known) rememberLanguage(known)
    const isShort = speech.pcm.length < SHORT_BYTES
    const audible = amplified(isShort ? Buffer.concat([LEAD, speech.pcm]) : speech.pcm)
    const hearing = isPreview ? this.#transcribe(audible, options, true) : this.#hearAll(audible, options, known)
    const heard = await hearing.finally(() => {
      this.#running--
      if (this.#isClosed) this.#end()
    })
    if (options.isPartial) {
      this.#languages.remember(pcm, heard.isMixed ? undefined : heard.language, heard.certainty ?? 0)
    }
    const duration = pcm.length / BYTES_PER_SECOND
    // The last segment is said to last as long as Whisper's window, and one without a start to begin long before.
    const time = (milliseconds: number) =>
      Math.min(duration, speech.timeOf(Math.max(0, milliseconds - (isShort ? LEAD_MS : 0)) / 1000))
    const isNobodys = isMadeUp(heard, speech.pcm) || (options.leavesOutSilence && isMurmur(heard, speech.pcm))
    const spoken = isNobodys ? [] : heard.segments.filter(isSpoken)
    return {
      text: spoken
        .map(({ text }) => text)
        .join('')
        .trim(),
      language: heard.language,
      segments: spoken.map(({ text, t0, t1, logprob }) => ({
        text: text.trim(),
        start: time(t0),
        end: time(t1),
        avg_logprob: logprob ?? USUAL_LOGPROB,
      })),
    }
  }

  /**
   * Who changes the language in between loses what is in the other one, without a sign but the few words, and so do
   * some recordings that begin within a word. Then what is before and after the longest pause is heard by itself.
   */
  async #hearAll(pcm: Buffer, options: HearingOptions, language = options.language): Promise<Heard> {
    const heard = await this.#transcribe(pcm, { ...options, language }, false)
    // Hints may be what has led it astray.
    const alone = { ...options, prompt: '' }
    if (isReadOut(heard, options.prompt)) return this.#transcribe(pcm, { ...alone, language }, false)
    if (!hasFewWords(heard, pcm.length / BYTES_PER_SECOND)) return heard
    const cut = findPause(pcm)
    if (cut === undefined) return options.prompt ? richer(heard, await this.#transcribe(pcm, alone, false), pcm) : heard
    const segments: HeardSegment[] = []
    for (const [from = 0, to] of [[0, cut], [cut]]) {
      const part = pcm.subarray(from, to)
      const words = await this.#hearAll(part, alone)
      if (!isMadeUp(words, part)) segments.push(...later(words, (from / BYTES_PER_SECOND) * 1000).segments)
    }
    return richer(heard, { ...heard, segments }, pcm)
  }

  /** Words that are being heard are still heard to their end. */
  close(): void {
    this.#isClosed = true
    this.#end()
  }

  #end(): void {
    if (this.#running > 0) return
    for (const lane of [this.#main, this.#previews])
      lane?.then(
        (whisper) => whisper.end(),
        () => {},
      )
  }

  #fitsTwice(): boolean {
    return freemem() > statSync(this.#file).size * WORKSPACE
  }

  async #transcribe(pcm: Buffer, options: HearingOptions, isPreview: boolean): Promise<Heard> {
    const { prompt, listensLonger, isPartial, caller } = options
    // Whisper knows no regions.
    const [language = 'auto', ...languages] = [options.language, ...options.languages].map((code) =>
      code.replace(/-.*/, ''),
    )
    const isTraditional = options.languages.find((code) => code.startsWith('zh')) === 'zh-Hant'
    for (let isRepeated = false; ; isRepeated = true) {
      const whisper = await this.#process(isPreview)
      const free = Math.min(THREADS, processors.count())
      const threads = isPreview ? Math.ceil(free / 2) : free
      const job = { pcm, language, languages, prompt, isTraditional, threads, listensLonger, isPartial }
      try {
        return await processors.during(whisper, () => whisper.transcribe(job, caller))
      } catch (thrown) {
        // Ready for the next words, whatever became of these.
        if (whisper.hasEnded && !this.#isClosed) this.#process(isPreview).catch(() => {})
        if (caller.aborted || isRepeated || this.#isClosed || !(thrown instanceof WhisperEnded)) throw thrown
      }
    }
  }

  /** The process for this kind of work; a new one when the last has ended. */
  async #process(isPreview: boolean): Promise<WhisperProcess> {
    const lane = isPreview ? this.#previews : this.#main
    const current = await lane?.catch(() => null)
    const newest = isPreview ? this.#previews : this.#main
    // Somebody else may have started the next one meanwhile.
    if (newest && newest !== lane) return newest
    if (current && !current.hasEnded) return current
    const next = startWhisper(this.#file, { givesWay: isPreview })
    next.then(
      (whisper) => this.#isClosed && this.#running === 0 && whisper.end(),
      () => {},
    )
    if (isPreview) this.#previews = next
    else this.#main = next
    return next
  }
}
