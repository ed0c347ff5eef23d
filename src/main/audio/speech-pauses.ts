import { calculateRMS } from './audio-level.ts'
import { BYTES_PER_MS } from './wav.ts'

const STEP_BYTES = 50 * BYTES_PER_MS
/** The first part of a piece isn't cut: short pieces are understood worse. */
const UNCUT_SHARE = 1 / 2
/** How far from its quietest to its loudest moments, in decibels, a recording counts as a pause. */
const PAUSE_LEVEL = 0.3
/** A moment or two of complete silence may be a fault of the sound. */
const QUIETEST_STEP = 3
/** Below it all is equally silent. */
const FAINTEST_RMS = 1e-5

/** In bytes: where sound that goes on is best cut, so that no word is. That is the middle of its longest late pause. */
export function findCut(pcm: Uint8Array): number {
  const levels = Array.from({ length: Math.floor(pcm.length / STEP_BYTES) }, (_, step) =>
    Math.log(Math.max(FAINTEST_RMS, calculateRMS(pcm.subarray(step * STEP_BYTES, (step + 1) * STEP_BYTES)))),
  )
  const sorted = levels.toSorted((one, other) => one - other)
  const quiet = sorted[QUIETEST_STEP] ?? 0
  const loud = sorted[Math.floor(sorted.length * 0.95)] ?? 0
  /** Up to it, a step belongs to a pause. */
  const border = quiet + PAUSE_LEVEL * (loud - quiet)
  const first = Math.floor(levels.length * UNCUT_SHARE)
  let longest = { from: 0, to: 0 }
  let from = first
  for (let step = first; step < levels.length; step++) {
    if ((levels[step] ?? 0) > border) from = step + 1
    else if (step + 1 - from >= longest.to - longest.from) longest = { from, to: step + 1 }
  }
  if (longest.to > 0) return Math.floor((longest.from + longest.to) / 2) * STEP_BYTES
  const quietest = levels
    .slice(first)
    .reduce((best, level, step, late) => (level <= (late[best] ?? 0) ? step : best), 0)
  return (first + quietest) * STEP_BYTES
}
