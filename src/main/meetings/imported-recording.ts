import type { FileTranscriptionResult } from '../../shared/meetings/meetings.ts'
import { formatTranscriptLines, type TranscriptLine } from '../../shared/meetings/transcript-lines.ts'

const MAX_TITLE_LENGTH = 160

export function buildImportedMeetingTranscript({
  fileName,
  fullText,
  segments,
  totalDurationSec,
}: FileTranscriptionResult): {
  title: string
  rawTranscript: string
  durationMs: number
} {
  const milliseconds = (seconds: number) => Math.max(0, Math.round(seconds * 1000))
  const timed = segments.map(
    ({ start, text }): TranscriptLine => ({
      timestampMs: milliseconds(start),
      timed: true,
      speaker: null,
      text: text.trim(),
    }),
  )
  const whole: TranscriptLine = { timestampMs: 0, timed: false, speaker: null, text: fullText.trim() }
  const lines = segments.length > 0 ? timed : [whole]
  return {
    title:
      fileName
        .replace(/\.[^.]+$/, '')
        .trim()
        .slice(0, MAX_TITLE_LENGTH) || fileName.slice(0, MAX_TITLE_LENGTH),
    rawTranscript: formatTranscriptLines(lines.filter(({ text }) => text)),
    durationMs: milliseconds(totalDurationSec),
  }
}
