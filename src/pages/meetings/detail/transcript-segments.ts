import {
  formatTranscriptLines,
  parseTranscriptLines,
  type TranscriptLine,
} from '../../../shared/meetings/transcript-lines.ts'
import type { LineAsSeen } from '../editable-segment.tsx'

/** The texts can differ in their lines, so that only the edited one may be changed line by line. */
export type TranscriptView = 'raw' | 'edited'

export interface TranscriptSegment {
  id: string
  /** Milliseconds from the start of the recording. */
  timestamp: number
  text: string
  speaker?: string
}

type Transcript = string | null

const SEGMENT_ID_PREFIX = 'seg-'

export function selectTranscript(view: TranscriptView, raw: Transcript, edited: Transcript): Transcript {
  return view === 'edited' ? edited || raw : raw
}

/** Whether there are two texts to choose from. */
export function isTranscriptEdited(raw: Transcript, edited: Transcript): boolean {
  return Boolean(edited) && edited !== raw
}

function transcriptSegmentId(index: number): string {
  return `${SEGMENT_ID_PREFIX}${index}`
}

function transcriptSegmentIndex(segmentId: string): number | null {
  const digits = /^seg-([0-9]+)$/.exec(segmentId)?.[1]
  return digits === undefined ? null : Number(digits)
}

export function isTranscriptViewEditable(view: TranscriptView): boolean {
  return view === 'edited'
}

export function parseTranscriptSegments(
  raw: Transcript,
  edited: Transcript,
  view: TranscriptView = 'edited',
): TranscriptSegment[] {
  return parseTranscriptLines(selectTranscript(view, raw, edited)).map(({ timestampMs, text, speaker }, index) => ({
    id: transcriptSegmentId(index),
    timestamp: timestampMs,
    text,
    ...(speaker && { speaker }),
  }))
}

/**
 * The transcript with one line changed, or null where nothing changes. With the line as it was before,
 * one that a language model or a sync has moved since is found again.
 */
export function applyTranscriptSegmentEdit(
  transcript: Transcript,
  segmentId: string,
  newText: string,
  before?: LineAsSeen,
): string | null {
  const wanted = transcriptSegmentIndex(segmentId)
  const text = newText.replace(/\s*\r?\n\s*/g, ' ').trim()
  if (wanted === null || !text) return null
  const lines = parseTranscriptLines(transcript)
  const index = before ? findLine(lines, wanted, before) : wanted
  const line = lines[index]
  if (!line || line.text === text) return null
  return formatTranscriptLines(lines.with(index, { ...line, text }))
}

function findLine(lines: readonly TranscriptLine[], wanted: number, before: LineAsSeen): number {
  const isSameTime = (line: TranscriptLine | undefined) => line?.timestampMs === before.timestamp
  const isSame = (line: TranscriptLine | undefined) => isSameTime(line) && line?.text === before.text
  if (isSame(lines[wanted])) return wanted
  const moved = lines.findIndex(isSame)
  if (moved >= 0) return moved
  return isSameTime(lines[wanted]) ? wanted : lines.findIndex(isSameTime)
}

export function extractDistinctSpeakers(segments: readonly TranscriptSegment[]): string[] {
  return [...new Set(segments.map(({ speaker }) => speaker?.trim() ?? '').filter(Boolean))]
}
