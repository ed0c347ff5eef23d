import { joinStretches, type RecordingGaps, type Stretch } from '../../../shared/meetings/recording-gaps.ts'
import type { DiskWavAudioSink, WavFinalizeResult } from '../../audio/disk-wav-audio-sink.ts'
import { BYTES_PER_MS, PCM16_MONO_16K_BYTES_PER_SECOND } from '../../audio/wav.ts'

/** Sound that is missing for longer than the program ever stalls: the computer slept. */
const SLEEP_BYTES = 10 * PCM16_MONO_16K_BYTES_PER_SECOND
/** Between two tries to write on a disk that took nothing. */
const RETRY_BYTES = PCM16_MONO_16K_BYTES_PER_SECOND

interface SoundEvents {
  /** From now on nothing is kept, */
  onLost(error: unknown): void
  /** and from now on it is again. */
  onBack(): void
}

/**
 * A recording's sound on the transcript's clock: whatever was missing between, each moment stands in the file
 * where the transcript has it, with silence before it.
 */
export class RecordingSound {
  readonly #sink: DiskWavAudioSink
  readonly #events: SoundEvents
  /** Where the next sound goes, in bytes from the start of the recording. */
  #end = 0
  /** The next sound is the first, or the first after a while. */
  #hasGap = true
  #microphoneLostAt: number | undefined
  #diskLostAt: number | undefined
  #nextTry = 0
  readonly #gaps = { disk: [] as Stretch[], microphone: [] as Stretch[] }

  constructor(sink: DiskWavAudioSink, events: SoundEvents) {
    this.#sink = sink
    this.#events = events
  }

  /** Of what the file holds. */
  get byteLength(): number {
    return this.#sink.pcmByteLength
  }

  get lengthMs(): number {
    return this.#end / BYTES_PER_MS
  }

  /** What is still missing is missing until then. */
  gapsUntil(end: number): Required<Pick<RecordingGaps, 'disk' | 'microphone'>> {
    const open = (lostAt: number | undefined): Stretch[] => (lostAt === undefined ? [] : [[lostAt, end]])
    return {
      disk: joinStretches([...this.#gaps.disk, ...open(this.#diskLostAt)]),
      microphone: joinStretches([...this.#gaps.microphone, ...open(this.#microphoneLostAt)]),
    }
  }

  hear(chunk: Uint8Array, elapsedMs: number): void {
    const due = 2 * Math.round((elapsedMs * BYTES_PER_MS) / 2) - chunk.length
    if (this.#hasGap || due - this.#end > SLEEP_BYTES) this.#end = Math.max(this.#end, due)
    this.#hasGap = false
    if (this.#microphoneLostAt !== undefined) {
      this.#gaps.microphone.push([this.#microphoneLostAt, this.lengthMs])
      this.#microphoneLostAt = undefined
    }
    const start = this.#end
    this.#end += chunk.length
    this.#write(chunk, start)
  }

  loseMicrophone(): void {
    this.#hasGap = true
    this.#microphoneLostAt ??= this.lengthMs
  }

  finish(): WavFinalizeResult {
    return this.#sink.finalize()
  }

  discard(): void {
    this.#sink.discard()
  }

  #write(chunk: Uint8Array, start: number): void {
    if (start < this.#nextTry) return
    try {
      this.#sink.write(chunk, start)
      if (this.#diskLostAt === undefined) return
      this.#gaps.disk.push([this.#diskLostAt, start / BYTES_PER_MS])
      this.#diskLostAt = undefined
      this.#events.onBack()
    } catch (thrown) {
      this.#nextTry = start + RETRY_BYTES
      if (this.#diskLostAt !== undefined) return
      this.#diskLostAt = start / BYTES_PER_MS
      this.#events.onLost(thrown)
    }
  }
}
