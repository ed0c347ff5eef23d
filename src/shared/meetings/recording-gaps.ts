/** From and to, in milliseconds since the recording began. */
export type Stretch = readonly [from: number, to: number]

/** What a recording lacks, and why; only the device that recorded knows. */
export interface RecordingGaps {
  /** The program ended while it recorded. */
  isCutOff?: boolean
  /** Sound that nobody has written down yet. */
  words?: Stretch[]
  /** Sound that found no room on the disk. */
  disk?: Stretch[]
  /** The time without a microphone. */
  microphone?: Stretch[]
}

/** For a recording that still runs. */
export const TO_THE_END = Number.MAX_SAFE_INTEGER

/** Null when nothing is missing. */
export function withoutEmptyGaps({ isCutOff, words, disk, microphone }: RecordingGaps): RecordingGaps | null {
  const gaps = {
    ...(isCutOff && { isCutOff }),
    ...(words?.length && { words }),
    ...(disk?.length && { disk }),
    ...(microphone?.length && { microphone }),
  }
  return Object.keys(gaps).length > 0 ? gaps : null
}

/** Where two of them meet, they are one. */
export function joinStretches(stretches: readonly Stretch[]): Stretch[] {
  const joined: Stretch[] = []
  for (const [from, to] of stretches.toSorted(([one], [other]) => one - other)) {
    const last = joined.at(-1)
    if (to <= from) continue
    if (last && from <= last[1]) joined[joined.length - 1] = [last[0], Math.max(last[1], to)]
    else joined.push([from, to])
  }
  return joined
}

export function cutStretches(stretches: readonly Stretch[], end: number): Stretch[] {
  return joinStretches(stretches.map(([from, to]) => [from, Math.min(to, end)]))
}
