import type { CaptionSegment } from '../captions/captions.ts'
import type { Translate } from '../texts/text-key.ts'
import { formatDurationClockFromMs } from '../time/duration-clock.ts'

/** One utterance of a transcript. Its text form is "[MM:SS] [speaker] text" on a line of its own. */
export interface TranscriptLine {
  /** From the start of the recording; an untimed line has the time of the line above it. */
  timestampMs: number
  timed: boolean
  speaker: string | null
  text: string
}

/** Of the lines; some hold nothing but a filler. */
const LEAST_REWRITTEN = 0.8
const TIMED_LINE = /^\[(\d{1,3}):(\d{2})\]\s*(?:\[([^\]]+)\]\s*)?(.*)$/s

export function parseTranscriptLines(transcript: string | null | undefined): TranscriptLine[] {
  const lines: TranscriptLine[] = []
  let timestampMs = 0
  for (const line of (transcript ?? '').split('\n')) {
    const trimmed = line.trim()
    const timed = TIMED_LINE.exec(trimmed)
    if (timed) timestampMs = (Number(timed[1]) * 60 + Number(timed[2])) * 1000
    const text = timed ? (timed[4]?.trim() ?? '') : trimmed
    if (text) lines.push({ timestampMs, timed: timed !== null, speaker: timed?.[3]?.trim() || null, text })
  }
  return lines
}

export function formatTranscriptTimestamp(milliseconds: number): string {
  return formatDurationClockFromMs(milliseconds, { padMinutes: true })
}

export function formatTranscriptLines(lines: readonly TranscriptLine[]): string {
  return lines
    .map(({ timestampMs, timed, speaker, text }) =>
      timed ? `[${formatTranscriptTimestamp(timestampMs)}] ${speaker ? `[${speaker}] ` : ''}${text}` : text,
    )
    .join('\n')
}

export function buildTranscriptFromSegments(segments: readonly CaptionSegment[], startedAt: number): string {
  const lines = segments.flatMap(({ text, timestamp }): TranscriptLine[] => {
    const spoken = text.trim()
    const elapsed = timestamp - startedAt
    const timestampMs = Number.isFinite(elapsed) ? Math.max(0, elapsed) : 0
    return spoken ? [{ timestampMs, timed: true, speaker: null, text: spoken }] : []
  })
  return formatTranscriptLines(lines)
}

function countTimedLines(text: string): number {
  return text.split('\n').filter((line) => /^\s*\[\d{1,3}:\d{2}\]/.test(line)).length
}

/** Whether a model stopped before the end of what it was to write anew. */
export function looksTruncatedRewrite(input: string, output: string): boolean {
  if (!output.trim()) return true
  const timedLines = countTimedLines(input)
  if (timedLines > 0) return countTimedLines(output) < Math.ceil(timedLines * LEAST_REWRITTEN)
  return output.trim().length < input.trim().length / 2
}

/** Puts timed lines where their time belongs, behind all that was there before it. */
export function insertTranscriptLines(transcript: string | null, lines: readonly TranscriptLine[]): string {
  const joined = parseTranscriptLines(transcript)
  for (const line of lines) {
    const next = joined.findIndex(({ timed, timestampMs }) => timed && timestampMs > line.timestampMs)
    joined.splice(next === -1 ? joined.length : next, 0, line)
  }
  return formatTranscriptLines(joined)
}

/** "SPEAKER_00" becomes the first speaker; a name stays a name. */
export function formatPyannoteSpeakerLabel(speaker: string, prefix = '화자'): string {
  const id = speaker.trim()
  const number = /^SPEAKER_(\d+)$/i.exec(id)?.[1]
  return number === undefined ? id : `${prefix} ${Number(number) + 1}`
}

/** "화자 1" is stored in every language; people read it in theirs. */
export function shownSpeaker(speaker: string, t: Translate): string {
  const number = /^화자\s*(\d+)$/.exec(speaker)?.[1]
  return number === undefined ? speaker : t('meetings.speaker', { number })
}

/** The same in a whole transcript, or a piece of one. */
export function withShownSpeakers(transcript: string, t: Translate): string {
  return transcript.replace(/\[(화자\s*\d+)\]/g, (_, speaker: string) => `[${shownSpeaker(speaker, t)}]`)
}
