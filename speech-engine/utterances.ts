import { FRAME_BYTES, FRAME_SECONDS, loudnessOf } from './loudness.ts'

/** Between two people there is hardly less. */
const PAUSE_FRAMES = 0.24 / FRAME_SECONDS
/** The language of less can't be told. */
const LEAST_FRAMES = 2 / FRAME_SECONDS

/** Parts a recording in the middle of its pauses, in parts that are long enough to tell their language. */
export function utterancesOf(pcm: Buffer): Buffer[] {
  const { levels, border } = loudnessOf(pcm, 0.02)
  const cuts = [0]
  let quiet = 0
  levels.forEach((level, frame) => {
    if (level <= border) {
      quiet++
      return
    }
    const cut = frame - Math.floor(quiet / 2)
    if (quiet >= PAUSE_FRAMES && cut - (cuts.at(-1) ?? 0) >= LEAST_FRAMES) cuts.push(cut)
    quiet = 0
  })
  if (cuts.length > 1 && levels.length - (cuts.at(-1) ?? 0) < LEAST_FRAMES) cuts.pop()
  return cuts.map((cut, index) =>
    pcm.subarray(cut * FRAME_BYTES, (cuts[index + 1] ?? Number.POSITIVE_INFINITY) * FRAME_BYTES),
  )
}
