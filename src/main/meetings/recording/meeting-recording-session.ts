import type { CaptionSegment, CaptionSegmentUpdate, CaptionSessionSummary } from '../../../shared/captions/captions.ts'
import { causeOf } from '../../../shared/errors.ts'
import type { MeetingMemo } from '../../../shared/meetings/meetings.ts'
import { joinStretches, type RecordingGaps, type Stretch, TO_THE_END } from '../../../shared/meetings/recording-gaps.ts'
import { buildTranscriptFromSegments } from '../../../shared/meetings/transcript-lines.ts'
import { calculateRMS, VOICE_RMS } from '../../audio/audio-level.ts'
import { DiskWavAudioSink } from '../../audio/disk-wav-audio-sink.ts'
import { getLogger } from '../../system/logger.ts'
import { steadyNow } from '../../system/steady-clock.ts'
import { meetingAudioFilePathSync } from '../meeting-audio.ts'
import { RecordingSound } from './recording-sound.ts'
import { type MeetingCaptions, onCaptions, onMicrophone } from './recording-sources.ts'

const log = getLogger('MeetingModeService')
/** The microphone is always heard a moment before the captions listen, which is too short for a word. */
const SHORTEST_WORD_MS = 250

interface RecordingListeners {
  onSegment(segment: CaptionSegment): void
  onSegmentUpdated(update: CaptionSegmentUpdate): void
  onAudioSinkError(error: unknown): void
  /** After such an error the sound is kept again. */
  onAudioSinkBack(): void
}

export interface MeetingRecordingSnapshot {
  readonly id: string
  readonly startedAt: number
  readonly endedAt: number
  readonly durationMs: number
  readonly segments: readonly CaptionSegment[]
  readonly memos: readonly MeetingMemo[]
  readonly rawTranscript: string
  /** With what the user corrected meanwhile; null where that was nothing. */
  readonly editedTranscript: string | null
  readonly gaps: RecordingGaps
  readonly audioSavedToDisk: boolean
  readonly pcmByteLength: number
}

export type LineCorrection = 'ok' | 'unknown-segment' | 'empty'

/** What one recording holds while it runs. The microphone belongs to its caption session; here it is only heard. */
export class MeetingRecordingSession {
  readonly id: string
  readonly startedAt: number
  /** How far the time of day was ahead of the steady clock, by which the recording goes. */
  readonly #clockOffset: number
  /** Of the latest sound, 0 to 1. */
  lastRms = 0
  readonly #captions: MeetingCaptions
  readonly #listeners: RecordingListeners
  readonly #sound: RecordingSound
  #segments: CaptionSegment[] = []
  /** By line. What the recogniser or a language model makes of the line afterwards changes none of them. */
  readonly #corrections = new Map<string, string>()
  #memos: MeetingMemo[] = []
  readonly #missed: Stretch[] = []
  #isCaptioned = false
  #hadVoiceBefore = false
  #releaseCaption: (() => void) | undefined
  #releaseAudio: (() => void) | undefined
  #mustKeepPart = false
  /** In the recording's time. */
  #soundEndedAt: number | undefined
  #stopping: Promise<MeetingRecordingSnapshot> | undefined
  #final: MeetingRecordingSnapshot | undefined

  constructor(id: string, startedAt: number, captions: MeetingCaptions, listeners: RecordingListeners) {
    this.id = id
    this.startedAt = startedAt
    this.#clockOffset = startedAt - steadyNow()
    this.#captions = captions
    this.#listeners = listeners
    this.#sound = new RecordingSound(new DiskWavAudioSink(meetingAudioFilePathSync(id)), {
      onLost: listeners.onAudioSinkError,
      onBack: listeners.onAudioSinkBack,
    })
  }

  get isStopping(): boolean {
    return this.#stopping !== undefined
  }

  /** As the user sees them. */
  get lines(): CaptionSegment[] {
    return this.#segments.map((segment) => ({ ...segment, text: this.#corrections.get(segment.id) ?? segment.text }))
  }

  get segments(): readonly CaptionSegment[] {
    return this.#segments
  }

  get memos(): readonly MeetingMemo[] {
    return this.#memos
  }

  /** Whether somebody spoke while the speech model loaded. */
  get hadVoiceBefore(): boolean {
    return this.#hadVoiceBefore
  }

  get elapsedMs(): number {
    return this.#soundEndedAt ?? this.#now() - this.startedAt
  }

  attachCaption(): void {
    if (this.#releaseCaption || this.isStopping) return
    const releases = [
      onCaptions(this.#captions, 'segment', (heard) => {
        const segment = this.#timed(heard)
        this.#segments.push(segment)
        this.#listeners.onSegment({ ...segment })
      }),
      onCaptions(this.#captions, 'segment-updated', (update) => {
        const held = this.#segments.find(({ id }) => id === update.id)
        if (!held || held.text === update.text) return
        held.text = update.text
        if (!this.#corrections.has(update.id)) this.#listeners.onSegmentUpdated(update)
      }),
      onCaptions(this.#captions, 'missed', ({ fromMsAgo, toMsAgo }) => {
        const { lengthMs } = this.#sound
        this.#missed.push([Math.max(0, lengthMs - fromMsAgo), lengthMs - toMsAgo])
      }),
    ]
    this.#releaseCaption = () => {
      for (const release of releases) release()
    }
  }

  attachAudio(): void {
    if (this.#releaseAudio || this.isStopping) return
    this.#releaseAudio = onMicrophone((chunk) => {
      this.lastRms = calculateRMS(chunk)
      this.#hadVoiceBefore ||= !this.#isCaptioned && this.lastRms >= VOICE_RMS
      this.#sound.hear(chunk, Math.max(0, this.elapsedMs))
    })
  }

  /** The captions have begun to listen. What was said before, while the speech model loaded, still lacks its words. */
  joinCaptions(): void {
    this.#isCaptioned = true
    const unheardMs = this.#sound.lengthMs - this.#captions.bufferedMs
    if (this.#hadVoiceBefore && unheardMs >= SHORTEST_WORD_MS) this.#missed.push([0, unheardMs])
  }

  /** Nothing is heard from now on: the file gets silence until the next sound, as its clock is the transcript's. */
  noteSilence(): void {
    this.#sound.loseMicrophone()
  }

  /** Lets go of everything; sound that no snapshot has finished goes too, unless a stop still needs it. */
  detach(): void {
    this.#letGoOfCaption()
    this.#letGoOfAudio()
    if (!this.isStopping && !this.#mustKeepPart) this.#sound.discard()
  }

  /** Until the recording is saved. */
  correctLine(segmentId: string, text: string): LineCorrection {
    if (!this.#segments.some(({ id }) => id === segmentId)) return 'unknown-segment'
    const correction = text.replace(/\s*\r?\n\s*/g, ' ').trim()
    if (!correction) return 'empty'
    this.#corrections.set(segmentId, correction)
    return 'ok'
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
      summary = await this.#captions.stop('meeting')
    } catch (thrown) {
      log.error(`자막 정지 실패 — 지금까지의 전사로 저장한다: ${causeOf(thrown)}`)
    } finally {
      this.#letGoOfCaption()
    }
    if (summary) this.#addMissing(summary.segments)
    this.#final = this.#freeze(true)
    return this.#final
  }

  #addMissing(segments: readonly CaptionSegment[]): void {
    const held = new Set(this.#segments.map(({ id }) => id))
    const missing = segments.filter(({ id }) => !held.has(id)).map((segment) => this.#timed(segment))
    this.#segments = [...this.#segments, ...missing].sort((one, other) => one.timestamp - other.timestamp)
  }

  #freeze(includeAudio: boolean): MeetingRecordingSnapshot {
    // The captions may still have written the last words down for a while.
    const durationMs = Math.max(0, this.elapsedMs)
    const audio = includeAudio ? this.#finishAudio() : { saved: false, pcmByteLength: this.#sound.byteLength }
    const rawTranscript = buildTranscriptFromSegments(this.#segments, this.startedAt)
    const editedTranscript = buildTranscriptFromSegments(this.lines, this.startedAt)
    return Object.freeze({
      id: this.id,
      startedAt: this.startedAt,
      endedAt: this.startedAt + durationMs,
      durationMs,
      segments: this.#segments.map((segment) => ({ ...segment })),
      memos: this.#memos.map((memo) => ({ ...memo })),
      rawTranscript,
      editedTranscript: editedTranscript === rawTranscript ? null : editedTranscript,
      gaps: { words: this.#unwritten(includeAudio), ...this.#sound.gapsUntil(this.#soundEndedAt ?? TO_THE_END) },
      audioSavedToDisk: audio.saved,
      pcmByteLength: audio.pcmByteLength,
    })
  }

  /** Of a recording that goes on, all that is still to come belongs to it. */
  #unwritten(isOver: boolean): Stretch[] {
    const { lengthMs } = this.#sound
    const from = this.#isCaptioned ? Math.max(0, lengthMs - this.#captions.unwrittenMs) : 0
    return joinStretches([...this.#missed, [from, isOver ? lengthMs : TO_THE_END]])
  }

  #finishAudio() {
    this.#letGoOfAudio()
    this.#soundEndedAt ??= this.elapsedMs
    try {
      return this.#sound.finish()
    } catch (thrown) {
      this.#mustKeepPart = true
      this.#listeners.onAudioSinkError(thrown)
      return { saved: false, pcmByteLength: 0 }
    }
  }

  #letGoOfCaption(): void {
    this.#releaseCaption?.()
    this.#releaseCaption = undefined
  }

  #letGoOfAudio(): void {
    this.#releaseAudio?.()
    this.#releaseAudio = undefined
  }

  #timed(segment: CaptionSegment): CaptionSegment {
    return { ...segment, timestamp: segment.timestamp + this.#clockOffset }
  }

  #now(): number {
    return steadyNow() + this.#clockOffset
  }
}
