import { cutText } from '../../shared/cut-text.ts'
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
    title: cutText(fileName.replace(/\.[^.]+$/, '').trim() || fileName, MAX_TITLE_LENGTH),
    rawTranscript: formatTranscriptLines(lines.filter(({ text }) => text)),
    durationMs: milliseconds(totalDurationSec),
  }
}
