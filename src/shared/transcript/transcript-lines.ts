import { formatDurationClockFromSeconds } from '../time/duration-clock.ts'

/** One utterance of a transcript. Its text form is "[MM:SS] [speaker] text" on a line of its own. */
export interface TranscriptLine {
  /** From the start of the recording; an untimed line has the time of the line above it. */
  timestampMs: number
  timed: boolean
  speaker: string | null
  text: string
}

const TIMED_LINE = /^\[(\d{1,3}):(\d{2})\]\s*(?:\[([^\]]+)\]\s*)?(.*)$/s

export function parseTranscriptLines(transcript: string | null | undefined): TranscriptLine[] {
  return [...readTranscriptLines(transcript)]
}

/** Line by line, for whoever looks for one near the beginning of a long transcript. */
export function* readTranscriptLines(transcript: string | null | undefined): Generator<TranscriptLine> {
  let timestampMs = 0
  for (const line of (transcript ?? '').split('\n')) {
    const trimmed = line.trim()
    const timed = TIMED_LINE.exec(trimmed)
    if (timed) timestampMs = (Number(timed[1]) * 60 + Number(timed[2])) * 1000
    const text = timed ? (timed[4]?.trim() ?? '') : trimmed
    if (text) yield { timestampMs, timed: timed !== null, speaker: timed?.[3]?.trim() || null, text }
  }
}

export function formatTranscriptTimestamp(milliseconds: number): string {
  return formatDurationClockFromSeconds(milliseconds / 1000, { padMinutes: true })
}
