import {
  agreedCaptionPrefix,
  CAPTION_STREAMING_DEFAULTS,
  decideCaptionTick,
  splitCaptionWords,
} from '../../shared/captions/caption-streaming.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { endAtSentences } from '../../shared/speech/sentences.ts'
import { findCut } from '../audio/speech-pauses.ts'
import { BYTES_PER_MS } from '../audio/wav.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { withTimeLimit } from '../system/time-limit.ts'

/** For the last words, beside what a recogniser needs that is slow but works. */
const FLUSH_PATIENCE_MS = 30_000
const ANSWERS_TO_WAIT_FOR = 4
/** Live lines that come later than this are of no use: what is said now goes before them. */
const LATE_MS = 30_000
/** A recogniser that is slower than this for a finished line has no time for previews. */
const BUSY_MS = 3000
/** On a busy computer, sound comes late by less; a device that sends nothing for longer has silence. */
const LATE_SOUND_MS = 700
/** As much as Whisper listens to at once. */
const LONGEST_PIECE_BYTES = 29_000 * BYTES_PER_MS
/** For words that nobody else would write down. */
const RETAIN_MS = 300_000
const { idleKeepMs, minAudioMs } = CAPTION_STREAMING_DEFAULTS

export interface CaptionTranscript {
  text: string
  /** Times in seconds from the start of the audio that was given. */
  segments: { text: string; start: number; end: number }[]
}

/** Counted back from the newest sound. */
export interface MissedSound {
  fromMsAgo: number
  toMsAgo: number
}

interface StreamingCaptionTrackDeps {
  transcribe(audio: Uint8Array, options: { partial: boolean; signal?: AbortSignal }): Promise<CaptionTranscript>
  isVoiced(chunk: Uint8Array): boolean
  onPartial(text: string, stable: string): void
  /** What was shown so far has turned out to be no words. */
  onNothing(): void
  /** A finished line, and when the speaker began it. */
  onFinal(text: string, beganAt: number): void
  onError(error: unknown): void
  /** Sound that will get no words here any more. */
  onMissed(sound: MissedSound): void
  /** Whether such sound gets its words from somebody else. */
  isWrittenLater?: boolean
  now?(): number
}

/**
 * Turns the sound of one source into caption lines: keeps what isn't a finished line yet and has it
 * recognised again as it grows. Audio leaves only once its words are there.
 */
export class StreamingCaptionTrack {
  readonly #deps: StreamingCaptionTrackDeps
  readonly #now: () => number
  /** Joined only when somebody reads them: audio arrives many times a second. */
  #chunks: Uint8Array[] = []
  #bytes = 0
  #busy = false
  /** Settled when what the recogniser was asked last is done. */
  #idle = Promise.resolve()
  #newestSoundAt = 0
  /** 0 while no voice was heard since the last finished line. */
  #lastVoiceAt = 0
  /** Sound since then. */
  #pauseBytes = 0
  /** Of the line in progress; 0 before it has any. */
  #firstVoiceAt = 0
  #lastPartialAt = 0
  #previousWords: string[] = []
  #lastLine = ''
  /** Ends the preview that is being made. */
  #preview: AbortController | null = null
  /** Raised when audio leaves the front, which outdates previews that are still being made. */
  #epoch = 0
  #failures = 0
  #lastFailureAt = 0
  #lastAnswerMs = 0
  #isGivenUp = false

  constructor(deps: StreamingCaptionTrackDeps) {
    this.#deps = deps
    this.#now = deps.now ?? steadyNow
  }

  get bufferMs(): number {
    return this.#bytes / BYTES_PER_MS
  }

  /** How much of the newest sound may hold words that aren't written down. */
  get unwrittenMs(): number {
    return this.#lastVoiceAt === 0 ? 0 : this.bufferMs
  }

  get consecutiveFailures(): number {
    return this.#failures
  }

  push(chunk: Uint8Array): void {
    // Half a sample would turn all that follows into noise.
    const whole = chunk.length % 2 ? chunk.subarray(0, -1) : chunk
    this.#chunks.push(whole)
    this.#bytes += whole.length
    this.#newestSoundAt = this.#now()
    this.#pauseBytes += whole.length
    if (!this.#deps.isVoiced(whole)) return
    this.#pauseBytes = 0
    this.#lastVoiceAt = this.#newestSoundAt
    this.#firstVoiceAt ||= this.#lastVoiceAt
  }

  /** Never rejects. */
  async tick(): Promise<void> {
    const now = this.#now()
    const failureRetainMs = this.#deps.isWrittenLater ? CAPTION_STREAMING_DEFAULTS.failureRetainMs : RETAIN_MS
    const state = {
      bufferMs: this.bufferMs,
      hasZared: this.#lastVoiceAt !== 0,
      sinceZaredMs: this.#lastVoiceAt === 0 ? Number.MAX_SAFE_INTEGER : this.#pauseMs(now),
      sincePartialMs: this.#lastAnswerMs > BUSY_MS ? 0 : now - this.#lastPartialAt,
      busy: this.#busy && !this.#preview,
      consecutiveFailures: this.#failures,
      sinceFailureMs: this.#failures === 0 ? Number.MAX_SAFE_INTEGER : now - this.#lastFailureAt,
    }
    const action = decideCaptionTick(state, { failureRetainMs })
    if (this.#preview) {
      // What is finished goes before what isn't.
      if (action === 'finalize' || action === 'force-commit') {
        this.#preview.abort()
        await this.#idle
        await this.tick()
      }
      return
    }
    switch (action) {
      case 'trim-idle':
        this.#dropHead(this.#bytes - idleKeepMs * BYTES_PER_MS)
        break
      case 'drop-overflow':
        this.#deps.onMissed({ fromMsAgo: this.bufferMs, toMsAgo: failureRetainMs })
        this.#dropHead(this.#bytes - failureRetainMs * BYTES_PER_MS)
        this.#firstVoiceAt = this.#oldestSoundAt
        this.#epoch++
        break
      case 'partial':
        await this.#run(() => this.#showPreview())
        break
      case 'finalize':
      case 'force-commit':
        await this.#run(() => (action === 'finalize' && this.#isOnePiece ? this.#finalize() : this.#commitHead()))
        break
    }
  }

  /** Finishes what was said last, unless the recogniser has stopped answering. Never rejects. */
  async flush(): Promise<void> {
    if (this.#lastVoiceAt === 0 || this.bufferMs < minAudioMs) return
    const patienceMs = FLUSH_PATIENCE_MS + ANSWERS_TO_WAIT_FOR * this.#lastAnswerMs
    await withTimeLimit(this.#finishLastWords(), patienceMs, () => {
      this.#isGivenUp = true
      this.#report(new VyraError(ErrorCode.STTTranscriptionTimeout, 'No answer for the last words'))
    })
  }

  /** Nobody waits for its words any more: the recogniser isn't asked for them either. */
  end(): void {
    this.#isGivenUp = true
    if (this.unwrittenMs >= minAudioMs) this.#deps.onMissed({ fromMsAgo: this.bufferMs, toMsAgo: 0 })
  }

  /** A pause is in the sound: by the clock alone, sound that is late would cut a word in two. */
  #pauseMs(now: number): number {
    const isLate = now - this.#newestSoundAt < LATE_SOUND_MS
    return isLate ? this.#pauseBytes / BYTES_PER_MS : now - this.#lastVoiceAt
  }

  /** Of what is kept. The newest stands for the rest: by the clock it may be long past when its words come. */
  get #oldestSoundAt(): number {
    return this.#newestSoundAt - this.bufferMs
  }

  async #finishLastWords(): Promise<void> {
    while (this.#busy && !this.#isGivenUp) await this.#idle
    // A line that was being finished can have been the last, and recognisers hear words in the silence behind.
    if (this.#isGivenUp || this.#lastVoiceAt === 0) return
    const finish = () => this.#run(() => (this.#isOnePiece ? this.#finalize() : this.#commitHead()))
    while (!this.#isOnePiece && this.#failures === 0 && !this.#isGivenUp) await finish()
    await finish()
    // An engine that died under the last words is started again, and nobody else would ask for them.
    if (this.#failures > 0 && !this.#isGivenUp) await finish()
  }

  async #run(job: () => Promise<void>): Promise<void> {
    this.#busy = true
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#idle = promise
    try {
      await job()
      this.#failures = 0
    } catch (thrown) {
      this.#failures++
      this.#lastFailureAt = this.#now()
      this.#report(thrown)
    } finally {
      this.#busy = false
      resolve()
    }
  }

  #report(error: unknown): void {
    try {
      this.#deps.onError(error)
    } catch {
      // Whoever hears of it must not stop the captions.
    }
  }

  async #showPreview(): Promise<void> {
    this.#lastPartialAt = this.#now()
    const epoch = this.#epoch
    const preview = new AbortController()
    this.#preview = preview
    try {
      const { text } = await this.#transcribe(this.#audio(), { partial: true, signal: preview.signal })
      if (epoch !== this.#epoch || preview.signal.aborted) return
      const words = splitCaptionWords(text)
      if (words.length === 0) return
      const stable = agreedCaptionPrefix(this.#previousWords, words)
      this.#previousWords = words
      this.#deps.onPartial(words.join(' '), stable.join(' '))
    } catch (thrown) {
      if (!preview.signal.aborted) throw thrown
    } finally {
      this.#preview = null
    }
  }

  async #finalize(): Promise<void> {
    const audio = this.#audio()
    const began = this.#now()
    const audioBeganAt = this.#oldestSoundAt
    const lineBeganAt = this.#firstVoiceAt
    // What is said meanwhile begins the next line.
    this.#firstVoiceAt = 0
    const transcript = await this.#write(audio).catch((thrown) => {
      this.#firstVoiceAt = lineBeganAt
      throw thrown
    })
    if (this.#isGivenUp) return
    this.#dropHead(audio.length)
    this.#epoch++
    if (this.#lastVoiceAt <= began) {
      this.#lastVoiceAt = 0
      this.#firstVoiceAt = 0
    }
    this.#commit(transcript, lineBeganAt, audioBeganAt)
  }

  get #isOnePiece(): boolean {
    return this.#bytes <= LONGEST_PIECE_BYTES
  }

  /** Finishes a long utterance up to a pause; the rest goes on. A recogniser that is late gets longer pieces. */
  async #commitHead(): Promise<void> {
    const audio = this.#audio().subarray(0, LONGEST_PIECE_BYTES)
    const audioBeganAt = this.#oldestSoundAt
    const end = findCut(audio)
    const transcript = await this.#write(audio.subarray(0, end))
    if (this.#isGivenUp) return
    this.#dropHead(end)
    this.#epoch++
    const lineBeganAt = this.#firstVoiceAt
    this.#firstVoiceAt = this.#oldestSoundAt
    this.#commit(transcript, lineBeganAt, audioBeganAt)
  }

  #commit({ text, segments }: CaptionTranscript, lineBeganAt: number, audioBeganAt: number): void {
    const wasShown = this.#previousWords.length > 0
    this.#previousWords = []
    if (wasShown && !text.trim()) this.#deps.onNothing()
    const lines = endAtSentences(segments, this.#lastLine)
    this.#lastLine = lines.at(-1)?.text ?? text
    if (lines.length === 0 && text.trim()) this.#deps.onFinal(text.trim(), lineBeganAt)
    for (const { text, start } of lines) this.#deps.onFinal(text.trim(), audioBeganAt + start * 1000)
  }

  /** The words of the oldest sound; none when they are so late that somebody else writes them down. */
  async #write(audio: Uint8Array): Promise<CaptionTranscript> {
    if (!this.#deps.isWrittenLater) return this.#transcribe(audio, { partial: false })
    const tooLate = new AbortController()
    const timer = setTimeout(() => tooLate.abort(), LATE_MS)
    try {
      return await this.#transcribe(audio, { partial: false, signal: tooLate.signal })
    } catch (thrown) {
      if (!tooLate.signal.aborted || this.#isGivenUp) throw thrown
      this.#report(thrown)
      this.#deps.onMissed({ fromMsAgo: this.bufferMs, toMsAgo: this.bufferMs - audio.length / BYTES_PER_MS })
      return { text: '', segments: [] }
    } finally {
      clearTimeout(timer)
    }
  }

  async #transcribe(
    audio: Uint8Array,
    options: { partial: boolean; signal?: AbortSignal },
  ): Promise<CaptionTranscript> {
    const began = this.#now()
    const transcript = await this.#deps.transcribe(audio, options)
    this.#lastAnswerMs = this.#now() - began
    return transcript
  }

  #audio(): Uint8Array {
    if (this.#chunks.length !== 1) this.#chunks = [Buffer.concat(this.#chunks, this.#bytes)]
    return this.#chunks[0] ?? new Uint8Array()
  }

  #dropHead(bytes: number): void {
    // Copied, so that a short rest doesn't keep the memory of all that was before it.
    const rest = Buffer.from(this.#audio().subarray(bytes))
    this.#chunks = [rest]
    this.#bytes = rest.length
  }
}
