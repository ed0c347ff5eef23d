import { calculateRMS, VOICE_RMS } from '../audio/audio-level.ts'
import { BYTES_PER_MS } from '../audio/wav.ts'

const STEP_BYTES = 100 * BYTES_PER_MS

export function isSilent(pcm: Uint8Array): boolean {
  return stepsOf(pcm).every(({ level }) => level < VOICE_RMS)
}

/** Where the second half of a piece is quietest: in bytes, so that no word is cut there. */
export function findPause(pcm: Uint8Array): number {
  const steps = stepsOf(pcm)
  const quietest = steps
    .slice(Math.floor(steps.length / 2))
    .reduce((best, step) => (step.level < best.level ? step : best))
  return quietest.start + STEP_BYTES / 2
}

function stepsOf(pcm: Uint8Array): { start: number; level: number }[] {
  return Array.from({ length: Math.ceil(pcm.length / STEP_BYTES) }, (_, step) => {
    const start = step * STEP_BYTES
    return { start, level: calculateRMS(pcm.subarray(start, start + STEP_BYTES)) }
  })
}
