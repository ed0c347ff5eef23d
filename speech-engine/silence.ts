import { FRAME_BYTES, FRAME_SECONDS, loudnessOf } from './loudness.ts'

/** What stays of a silence beside speech, for the faint ends of words. */
const MARGIN_FRAMES = 15
/** A microphone's silence has a sound of its own; a muted or padded recording's has none, which misleads. */
const MUTE_DECIBELS = 10 * Math.log10(1 + FRAME_BYTES / 2)

/** A pause between two sentences, in frames. */
const PAUSE_FRAMES = 12
/** Less at either end is no sentence. */
const LEAST_FRAMES = 50

/** The middle of the longest pause within a recording, in bytes. */
export function findPause(pcm: Buffer): number | undefined {
  const { levels, border } = loudnessOf(pcm, 0.02)
  let longest = { from: 0, to: 0 }
  let from = LEAST_FRAMES
  for (let frame = from; frame < levels.length - LEAST_FRAMES; frame++) {
    if ((levels[frame] ?? 0) > border) from = frame + 1
    else if (frame + 1 - from > longest.to - longest.from) longest = { from, to: frame + 1 }
  }
  if (longest.to - longest.from < PAUSE_FRAMES) return undefined
  return Math.floor((longest.from + longest.to) / 2) * FRAME_BYTES
}

interface Condensed {
  pcm: Buffer
  /** Where a moment of the condensed audio was in the recording, in seconds. */
  timeOf(moment: number): number
}

/** Shortens long silences: the recogniser judges a voice by the average of all that it hears. */
export function withoutLongSilences(pcm: Buffer): Condensed {
  const { levels, loudest, border } = loudnessOf(pcm, 0.05)

  const kept: { from: number; to: number }[] = []
  levels.forEach((level, frame) => {
    if (level <= Math.max(border, MUTE_DECIBELS)) return
    const from = Math.max(0, frame - MARGIN_FRAMES)
    const to = Math.min(levels.length, frame + MARGIN_FRAMES + 1)
    const last = kept.at(-1)
    if (last && from <= last.to) last.to = to
    else kept.push({ from, to })
  })
  // Sound that is overdriven throughout has one level, and may well be speech.
  if (kept.length === 0 && loudest > MUTE_DECIBELS) return { pcm, timeOf: (moment) => moment }
  const isMute = (frame: number) => (levels[frame] ?? 0) <= MUTE_DECIBELS
  const [first, last] = [kept[0], kept.at(-1)]
  while (first && isMute(first.from)) first.from++
  while (last && isMute(last.to - 1)) last.to--
  return {
    pcm: Buffer.concat(kept.map(({ from, to }) => pcm.subarray(from * FRAME_BYTES, to * FRAME_BYTES))),
    timeOf(moment) {
      let removed = 0
      let end = 0
      for (const { from, to } of kept) {
        if (moment / FRAME_SECONDS + removed < end) break
        removed += from - end
        end = to
      }
      return moment + removed * FRAME_SECONDS
    },
  }
}
