export const SAMPLE_RATE = 16_000
export const FRAME_SECONDS = 0.02
export const FRAME_BYTES = SAMPLE_RATE * FRAME_SECONDS * 2

/** The energy of each frame of 16-bit samples; what doesn't fill a frame at the end is left out. */
export function frameEnergies(pcm: Buffer): Float64Array {
  return Float64Array.from({ length: Math.floor(pcm.length / FRAME_BYTES) }, (_, frame) => {
    let energy = 0
    for (let offset = frame * FRAME_BYTES; offset < (frame + 1) * FRAME_BYTES; offset += 2) {
      energy += pcm.readInt16LE(offset) ** 2
    }
    return energy
  })
}
