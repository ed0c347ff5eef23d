import type { CaptionSegment, CaptionSegmentUpdate, CaptionSessionSummary } from '../../shared/captions/captions.ts'
import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../audio/wav.ts'
import type { DiskWavAudioSink } from './disk-wav-audio-sink.ts'

/** Sound that is missing for longer than the program ever stalls: the computer slept. */
const SLEEP_BYTES = 10 * PCM16_MONO_16K_BYTES_PER_SECOND

type Subscribe<Event> = (listener: (event: Event) => void) => () => void

export interface MeetingRecordingPorts {
  caption: {
    onSegment: Subscribe<CaptionSegment>
    onSegmentUpdated: Subscribe<CaptionSegmentUpdate>
    /** Answers once the last words are recognised; false when the captions belong to someone else. */
    stop(): Promise<CaptionSessionSummary | null | false>
  }
  audio: { onChunk: Subscribe<Uint8Array> }
  audioSink: DiskWavAudioSink
  onAudioSinkError(error: unknown): void
  onSegment(segment: CaptionSegment): void
  onSegmentUpdated(update: CaptionSegmentUpdate): void
  onStopError(error: unknown): void
  now?(): number
}

export interface MeetingRecordingSnapshot {
  readonly id: string
  readonly startedAt: number
  readonly endedAt: number
  readonly durationMs: number
  readonly segments: readonly CaptionSegment[]
  readonly memos: readonly MeetingMemo[]
  readonly audioSavedToDisk: boolean
  readonly pcmByteLength: number
}

/** What one recording holds while it runs. The microphone belongs to its caption session; here it is only heard. */
export class MeetingRecordingSession {
  readonly id: string
  readonly startedAt: number
  /** Of the latest sound, 0 to 1. */
  lastRms = 0
  readonly #ports: MeetingRecordingPorts
  readonly #measureLevel: (pcm: Uint8Array) => number
  #segments: CaptionSegment[] = []
  #memos: MeetingMemo[] = []
  #releaseCaption: (() => void) | undefined
  #releaseAudio: (() => void) | undefined
  #isSinkBroken = false
  /** The next sound is the first, or the first after a while. */
  #hasGap = true
  #mustKeepPart = false
  #stopping: Promise<MeetingRecordingSnapshot> | undefined
  #final: MeetingRecordingSnapshot | undefined

  constructor(
    id: string,
    startedAt: number,
    ports: MeetingRecordingPorts,
    measureLevel: (pcm: Uint8Array) => number = () => 0,
  ) {
    this.id = id
    this.startedAt = startedAt
    this.#ports = ports
    this.#measureLevel = measureLevel
  }

  get isStopping(): boolean {
    return this.#stopping !== undefined
  }

  get segments(): readonly CaptionSegment[] {
    return this.#segments
  }

  get memos(): readonly MeetingMemo[] {
    return this.#memos
  }

  get elapsedMs(): number {
    return (this.#final?.endedAt ?? this.#now()) - this.startedAt
  }

  attachCaption(): void {
    if (this.#releaseCaption || this.isStopping) return
    const { caption, onSegment, onSegmentUpdated } = this.#ports
    const releaseLines = caption.onSegment((segment) => {
      this.#segments.push({ ...segment })
      onSegment(segment)
    })
    const releaseUpdates = caption.onSegmentUpdated((update) => {
      const held = this.#segments.find(({ id }) => id === update.id)
      if (!held || held.text === update.text) return
      held.text = update.text
      onSegmentUpdated(update)
    })
    this.#releaseCaption = () => {
      releaseLines()
      releaseUpdates()
    }
  }

  attachAudio(): void {
    if (this.#releaseAudio || this.isStopping) return
    const { audio, audioSink, onAudioSinkError } = this.#ports
    this.#releaseAudio = audio.onChunk((chunk) => {
      this.lastRms = this.#measureLevel(chunk)
      if (this.#isSinkBroken) return
      const due = this.#soundUntilNow() - chunk.length
      if (this.#hasGap || due - audioSink.pcmByteLength > SLEEP_BYTES) audioSink.continueAt(due)
      this.#hasGap = false
      try {
        audioSink.append(chunk)
      } catch (thrown) {
        this.#isSinkBroken = true
        onAudioSinkError(thrown)
      }
    })
  }

  /** Nothing is heard from now on: the file gets silence until the next sound, as its clock is the transcript's. */
  noteSilence(): void {
    this.#hasGap = true
  }

  /** Lets go of everything; sound that no snapshot has finished goes too, unless a stop still needs it. */
  detach(): void {
    this.#letGoOfCaption()
    this.#letGoOfAudio()
    if (!this.isStopping && !this.#mustKeepPart) this.#ports.audioSink.discard()
  }

  addMemo(id: string, content: string): MeetingMemo | undefined {
    if (this.isStopping) return undefined
    const createdAt = this.#now()
    const memo = { id, sessionId: this.id, content, timestampMs: createdAt - this.startedAt, createdAt }
    this.#memos.push(memo)
    return memo
  }

  /** One that could not be stored. */
  removeMemo(memo: MeetingMemo): void {
    this.#memos = this.#memos.filter((held) => held !== memo)
  }

  /** With audio the sound's file is finished, and what comes later is not recorded. */
  checkpoint(includeAudio = true): MeetingRecordingSnapshot {
    return this.#final ?? this.#freeze(includeAudio)
  }

  stop(): Promise<MeetingRecordingSnapshot> {
    this.#stopping ??= this.#stop()
    return this.#stopping
  }

  async #stop(): Promise<MeetingRecordingSnapshot> {
    this.#finishAudio()
    let summary: CaptionSessionSummary | null | false = null
    try {
      summary = await this.#ports.caption.stop()
    } catch (thrown) {
      this.#ports.onStopError(thrown)
    } finally {
      this.#letGoOfCaption()
    }
    if (summary) this.#addMissing(summary.segments)
    this.#final = this.#freeze(true)
    return this.#final
  }

  #addMissing(segments: readonly CaptionSegment[]): void {
    const held = new Set(this.#segments.map(({ id }) => id))
    const missing = segments.filter(({ id }) => !held.has(id)).map((segment) => ({ ...segment }))
    this.#segments = [...this.#segments, ...missing].sort((one, other) => one.timestamp - other.timestamp)
  }

  #freeze(includeAudio: boolean): MeetingRecordingSnapshot {
    const endedAt = this.#now()
    const audio = includeAudio
      ? this.#finishAudio()
      : { saved: false, pcmByteLength: this.#ports.audioSink.pcmByteLength }
    return Object.freeze({
      id: this.id,
      startedAt: this.startedAt,
      endedAt,
      durationMs: Math.max(0, endedAt - this.startedAt),
      segments: this.#segments.map((segment) => ({ ...segment })),
      memos: this.#memos.map((memo) => ({ ...memo })),
      audioSavedToDisk: audio.saved,
      pcmByteLength: audio.pcmByteLength,
    })
  }

  #finishAudio() {
    this.#letGoOfAudio()
    try {
      return this.#ports.audioSink.finalize()
    } catch (thrown) {
      this.#mustKeepPart = true
      this.#ports.onAudioSinkError(thrown)
      return { saved: false, pcmByteLength: 0 }
    }
  }

  /** In bytes of whole samples. */
  #soundUntilNow(): number {
    return 2 * Math.round((Math.max(0, this.elapsedMs) * PCM16_MONO_16K_BYTES_PER_SECOND) / 2000)
  }

  #letGoOfCaption(): void {
    this.#releaseCaption?.()
    this.#releaseCaption = undefined
  }

  #letGoOfAudio(): void {
    this.#releaseAudio?.()
    this.#releaseAudio = undefined
  }

  #now(): number {
    return (this.#ports.now ?? Date.now)()
  }
}
