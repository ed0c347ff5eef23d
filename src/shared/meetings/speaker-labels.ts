import { splitSpokenSentences } from '../speech/sentences.ts'
import type { TranscriptLine } from './transcript-lines.ts'

/** One speaker's turn, in seconds from the start of the recording. */
export interface DiarizationSegment {
  start: number
  end: number
  /** As the speech engine names it, such as "SPEAKER_00". */
  speaker: string
}

/** Lines begin somewhat after the whole second that is written. */
const LOST_SECONDS = 0.3
const SHORTEST_LINE_SECONDS = 0.5

/**
 * Gives each timed line the speaker who says it; others keep theirs. A line in which several speak becomes one for
 * each: its sentences are spread evenly over the turns until the next line.
 */
export function applySpeakerLabels(
  lines: readonly TranscriptLine[],
  segments: readonly DiarizationSegment[],
  label: (speaker: string) => string = (speaker) => speaker,
): TranscriptLine[] {
  return lines.flatMap((line, index) => {
    if (!line.timed) return line
    const next = lines.slice(index + 1).find(({ timed }) => timed)
    const start = line.timestampMs / 1000 + LOST_SECONDS
    const end = Math.max(start + SHORTEST_LINE_SECONDS, next ? next.timestampMs / 1000 + LOST_SECONDS : Infinity)
    const turns = turnsBetween(segments, start, end)
    const seconds = turns.reduce((sum, turn) => sum + turn.end - turn.start, 0)
    const parts: TranscriptLine[] = []
    let letters = 0
    for (const text of splitSpokenSentences(line.text)) {
      const turn = turnAfter(turns, ((letters + text.length / 2) / line.text.length) * seconds)
      letters += text.length
      const speaker = turn ? label(turn.speaker) : line.speaker
      const last = parts.at(-1)
      if (last && last.speaker === speaker) last.text += text
      else parts.push({ ...line, speaker, text, timestampMs: last && turn ? turn.start * 1000 : line.timestampMs })
    }
    return parts.map((part) => ({ ...part, text: part.text.trim() }))
  })
}

function turnsBetween(segments: readonly DiarizationSegment[], from: number, to: number): DiarizationSegment[] {
  return segments
    .map((turn) => ({ ...turn, start: Math.max(from, turn.start), end: Math.min(to, turn.end) }))
    .filter((turn) => turn.end > turn.start)
}

/** Who speaks once the others have spoken for so long. */
function turnAfter(turns: readonly DiarizationSegment[], seconds: number): DiarizationSegment | undefined {
  let spoken = 0
  return turns.find(({ start, end }) => {
    spoken += end - start
    return spoken >= seconds
  })
}
