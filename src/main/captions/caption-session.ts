import { randomUUID } from 'node:crypto'
import type { CaptionAudioSource, CaptionSegment } from '../../shared/captions/captions.ts'
import { ErrorCode, type VyraError, wrapError } from '../../shared/errors.ts'
import { asWrittenLine } from '../../shared/speech/sentences.ts'
import { VoiceDetector } from '../audio/voice-detector.ts'
import { collapseRepeatedSegments, collapseRepeats } from '../file-transcription/repetition.ts'
import { configGet } from '../settings/config-service.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { CaptionAudioSources } from './caption-audio-sources.ts'
import type { CaptionPorts } from './caption-ports.ts'
import { type CaptionTranscript, type MissedSound, StreamingCaptionTrack } from './streaming-caption-track.ts'

export type CaptionTrackName = 'mic' | 'system'

interface CaptionSessionEvents {
  onPartial(text: string, stable: string): void
  onNothing(): void
  onFinal(text: string, track: CaptionTrackName, beganAt: number): void
  onError(error: VyraError): void
  onMissed(sound: MissedSound): void
}

/** What belongs to one run of captions: its sound, its tracks and its lines. */
export class CaptionSession {
  readonly id = randomUUID()
  readonly startedAt = steadyNow()
  readonly segments: CaptionSegment[] = []
  /** The model that the engine loaded for captions alone. */
  readonly modelId: string | null
  readonly #ports: Pick<CaptionPorts, 'engine' | 'glossary'>
  readonly #sources: CaptionAudioSources
  readonly #tracks: Partial<Record<CaptionTrackName, StreamingCaptionTrack>> = {}

  constructor(
    ports: Pick<CaptionPorts, 'engine' | 'glossary'>,
    source: CaptionAudioSource,
    modelId: string | null,
    sources: CaptionAudioSources,
    events: CaptionSessionEvents,
    isWrittenLater: boolean,
  ) {
    this.#ports = ports
    this.modelId = modelId
    this.#sources = sources
    for (const name of source === 'both' ? (['mic', 'system'] as const) : [source]) {
      const voice = new VoiceDetector()
      const track = new StreamingCaptionTrack({
        transcribe: (audio, options) => this.#transcribe(audio, options),
        isVoiced: (chunk) => voice.hears(chunk),
        // A recording of the meeting has the microphone's sound.
        isWrittenLater: isWrittenLater && name === 'mic',
        onPartial: events.onPartial,
        onNothing: events.onNothing,
        onMissed: events.onMissed,
        onFinal: (text, beganAt) => events.onFinal(text, name, beganAt),
        onError: (error) => events.onError(wrapError(error, ErrorCode.CaptionSTTFailed, `자막 전사 실패(${name})`)),
      })
      this.#tracks[name] = track
    }
  }

  /** Of what the microphone heard. */
  get unwrittenMs(): number {
    return this.#tracks.mic?.unwrittenMs ?? 0
  }

  get hearsMicrophone(): boolean {
    return this.#tracks.mic !== undefined
  }

  get bufferedMs(): number {
    return this.#tracks.mic?.bufferMs ?? 0
  }

  push(track: CaptionTrackName, audio: Uint8Array): void {
    this.#tracks[track]?.push(audio)
  }

  tick(): void {
    void this.#tracks.mic?.tick()
    void this.#tracks.system?.tick()
  }

  /** Makes lines of what was said last. */
  async flush(): Promise<void> {
    await Promise.all([this.#tracks.mic?.flush(), this.#tracks.system?.flush()])
  }

  end(): Promise<void> {
    this.#tracks.mic?.end()
    this.#tracks.system?.end()
    return this.#sources.release()
  }

  async #transcribe(
    audio: Uint8Array,
    options: { partial: boolean; signal?: AbortSignal },
  ): Promise<CaptionTranscript> {
    const { text, segments, language } = await this.#ports.engine.transcribe(audio, {
      language: configGet('sttLanguage'),
      // No hints: where several people speak, Whisper loses sentences by them.
      vadFilter: true,
      listensLonger: !options.partial,
      ...options,
      ...(this.modelId && { modelId: this.modelId }),
    })
    return {
      text: collapseRepeats(asWrittenLine(text, language || undefined)),
      segments: collapseRepeatedSegments(segments),
    }
  }
}
