import { calculateRMS, VOICE_RMS } from './audio-level.ts'
import { BYTES_PER_MS } from './wav.ts'

const FRAME_BYTES = 30 * BYTES_PER_MS
/** Nobody speaks for so long without a moment between two words. */
const REMEMBERED_FRAMES = 8000 / 30
/** Until so much was heard, the room counts as silent. */
const LEAST_FRAMES = 3000 / 30
const QUIET_SHARE = 0.05
/** How far a voice stands out from the noise. */
const ABOVE_NOISE = 2

/** Tells a voice from the noise of the room, which is what its quietest moments of the last seconds sound like. */
export class VoiceDetector {
  #levels: number[] = []

  hears(chunk: Uint8Array): boolean {
    for (let start = 0; start < chunk.length; start += FRAME_BYTES) {
      this.#levels.push(calculateRMS(chunk.subarray(start, start + FRAME_BYTES)))
    }
    this.#levels = this.#levels.slice(-REMEMBERED_FRAMES)
    return calculateRMS(chunk) >= Math.max(VOICE_RMS, ABOVE_NOISE * this.#noise())
  }

  #noise(): number {
    if (this.#levels.length < LEAST_FRAMES) return 0
    return this.#levels.toSorted((one, other) => one - other)[Math.floor(this.#levels.length * QUIET_SHARE)] ?? 0
  }
}
