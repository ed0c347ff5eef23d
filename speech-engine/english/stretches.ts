import { FRAME_BYTES, FRAME_SECONDS, frameEnergies } from '../loudness.ts'

const FRAMES_PER_SECOND = 1 / FRAME_SECONDS
/** Long enough for the recogniser to know the voice, short enough to share the work among the cores. */
const SHORTEST_SECONDS = 6
const LONGEST_SECONDS = 14
/** What is left at the end is a phrase and not a crumb. */
const LAST_SECONDS = 3
/** A pause between two phrases; a consonant's silence is shorter. */
const PAUSE_FRAMES = 15

export interface Stretch {
  /** Seconds from the start of the recording. */
  start: number
  pcm: Buffer
}

/** Cuts a recording where it is quietest, so that no word is cut in two, whatever its volume or noise. */
export function cutAtPauses(pcm: Buffer): Stretch[] {
  const loudness = smoothedLoudness(pcm)
  const stretches: Stretch[] = []
  let from = 0
  while (loudness.length - from > LONGEST_SECONDS * FRAMES_PER_SECOND) {
    const earliest = from + SHORTEST_SECONDS * FRAMES_PER_SECOND
    const latest = Math.min(
      from + LONGEST_SECONDS * FRAMES_PER_SECOND,
      loudness.length - LAST_SECONDS * FRAMES_PER_SECOND,
    )
    let quietest = earliest
    for (let frame = earliest; frame < latest; frame++) {
      if ((loudness[frame] ?? 0) < (loudness[quietest] ?? 0)) quietest = frame
    }
    stretches.push(stretchOf(pcm, from, quietest))
    from = quietest
  }
  return [...stretches, stretchOf(pcm, from)]
}

function stretchOf(pcm: Buffer, from: number, to?: number): Stretch {
  return {
    start: from * FRAME_SECONDS,
    pcm: pcm.subarray(from * FRAME_BYTES, to === undefined ? undefined : to * FRAME_BYTES),
  }
}

/** The energy around each frame, over the length of a pause. */
function smoothedLoudness(pcm: Buffer): Float64Array {
  const energies = frameEnergies(pcm)
  const half = Math.floor(PAUSE_FRAMES / 2)
  return energies.map((_, frame) =>
    energies.subarray(Math.max(0, frame - half), frame + half + 1).reduce((sum, energy) => sum + energy, 0),
  )
}
