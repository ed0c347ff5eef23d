import { FRAME_BYTES, FRAME_SECONDS, frameEnergies } from './loudness.ts'

/** What stays of a silence beside speech, for the faint ends of words. */
const MARGIN_FRAMES = 15
/** A microphone's silence has a sound of its own; a muted or padded recording's has none, which misleads. */
const MUTE_DECIBELS = 10 * Math.log10(1 + FRAME_BYTES / 2)
/** How far from the quietest to the loudest frames, in decibels, something counts as speech. */
const SPEECH_LEVEL = 0.3

/** A pause between two sentences, in frames. */
const PAUSE_FRAMES = 12
/** Less at either end is no sentence. */
const LEAST_FRAMES = 50

/** The middle of the longest pause within a recording, in bytes. */
export function findPause(pcm: Buffer): number | undefined {
  const levels = frameEnergies(pcm).map((energy) => 10 * Math.log10(1 + energy))
  const sorted = levels.toSorted()
  const quiet = sorted[Math.floor(sorted.length * 0.02)] ?? 0
  const threshold = quiet + SPEECH_LEVEL * ((sorted[Math.floor(sorted.length * 0.95)] ?? 0) - quiet)
  let longest = { from: 0, to: 0 }
  let from = LEAST_FRAMES
  for (let frame = from; frame < levels.length - LEAST_FRAMES; frame++) {
    if ((levels[frame] ?? 0) > threshold) from = frame + 1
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
  const loudness = frameEnergies(pcm).map((energy) => 10 * Math.log10(1 + energy))
  const sorted = loudness.toSorted()
  const quiet = sorted[Math.floor(sorted.length * 0.05)] ?? 0
  const loud = sorted[Math.floor(sorted.length * 0.95)] ?? 0
  const threshold = quiet + SPEECH_LEVEL * (loud - quiet)

  const kept: { from: number; to: number }[] = []
  loudness.forEach((level, frame) => {
    if (level <= Math.max(threshold, MUTE_DECIBELS)) return
    const from = Math.max(0, frame - MARGIN_FRAMES)
    const to = Math.min(loudness.length, frame + MARGIN_FRAMES + 1)
    const last = kept.at(-1)
    if (last && from <= last.to) last.to = to
    else kept.push({ from, to })
  })
  // Sound that is overdriven throughout has one level, and may well be speech.
  if (kept.length === 0 && loud > MUTE_DECIBELS) return { pcm, timeOf: (moment) => moment }
  const isMute = (frame: number) => (loudness[frame] ?? 0) <= MUTE_DECIBELS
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
