export const SAMPLE_RATE = 16_000
export const BYTES_PER_SECOND = SAMPLE_RATE * 2
export const FRAME_SECONDS = 0.02
export const FRAME_BYTES = SAMPLE_RATE * FRAME_SECONDS * 2

/** The energy of each frame of 16-bit samples; what doesn't fill a frame at the end is left out. */
function frameEnergies(pcm: Buffer): Float64Array {
  return Float64Array.from({ length: Math.floor(pcm.length / FRAME_BYTES) }, (_, frame) => {
    let energy = 0
    for (let offset = frame * FRAME_BYTES; offset < (frame + 1) * FRAME_BYTES; offset += 2) {
      energy += pcm.readInt16LE(offset) ** 2
    }
    return energy
  })
}

/** Frames that a word has at least, and a click hasn't. */
const WORD_FRAMES = 6
/** Of a sample: fainter than a murmur far from the microphone. */
const FAINTEST = 6

/** Of the loudest sample; Whisper takes what is fainter for silence. */
const QUIET = 3000
const USUAL = 12_000

/** Makes quiet speech as loud as Whisper knows it. */
export function amplified(pcm: Buffer): Buffer {
  let loudest = 1
  for (let offset = 0; offset + 1 < pcm.length; offset += 2) {
    loudest = Math.max(loudest, Math.abs(pcm.readInt16LE(offset)))
  }
  if (loudest > QUIET) return pcm
  const louder = Buffer.alloc(pcm.length)
  for (let offset = 0; offset + 1 < pcm.length; offset += 2) {
    louder.writeInt16LE(Math.round((pcm.readInt16LE(offset) * USUAL) / loudest), offset)
  }
  return louder
}

const decibels = (energy: number) => 10 * Math.log10(1 + energy)

/** How far from the quietest to the loudest frames, in decibels, something counts as speech. */
const SPEECH_LEVEL = 0.3

interface Loudness {
  /** Of each frame, in decibels. */
  levels: Float64Array
  loudest: number
  /** Up to it, a frame belongs to a pause. */
  border: number
}

/** `quietShare` of the frames may be quieter than the room: a recording's sound has gaps. */
export function loudnessOf(pcm: Buffer, quietShare: number): Loudness {
  const levels = frameEnergies(pcm).map(decibels)
  const sorted = levels.toSorted()
  const at = (share: number) => sorted[Math.floor(sorted.length * share)] ?? 0
  const [quietest, loudest] = [at(quietShare), at(0.95)]
  return { levels, loudest, border: quietest + SPEECH_LEVEL * (loudest - quietest) }
}

/**
 * How far the loudest sounds stand out from the rest, in decibels: steady noise by less than 2, a voice that
 * is just as loud as the noise around it by 4 or more, and silence by none.
 */
export function prominence(pcm: Buffer): number {
  const loudest = frameEnergies(pcm).toSorted().at(-WORD_FRAMES) ?? 0
  if (loudest < FAINTEST ** 2 * (FRAME_BYTES / 2)) return 0
  const levels = frameEnergies(withoutRumble(pcm)).map(decibels).toSorted()
  return (levels.at(-WORD_FRAMES) ?? 0) - (levels[Math.floor(levels.length * 0.05)] ?? 0)
}

/** The low sounds of fans and streets swell as a voice does. */
function withoutRumble(pcm: Buffer): Buffer {
  const samples = new Int16Array(Math.floor(pcm.length / 2))
  for (let index = 1; index < samples.length; index++) {
    const step = pcm.readInt16LE(index * 2) - pcm.readInt16LE(index * 2 - 2)
    samples[index] = Math.max(-32_768, Math.min(32_767, step))
  }
  return Buffer.from(samples.buffer)
}
