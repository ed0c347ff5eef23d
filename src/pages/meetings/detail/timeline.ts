import type { MeetingMemo } from '../../../shared/meetings/meetings.ts'
import type { TranscriptSegment } from './transcript-segments.ts'

type TimelineItem = TranscriptSegment & { kind: 'segment' | 'memo' }

/** What was said, by one speaker or by all, with the notes between. At the same time the notes come after. */
export function buildTimeline(
  segments: readonly TranscriptSegment[],
  memos: readonly MeetingMemo[],
  speaker: string | null,
): TimelineItem[] {
  const spoken = speaker === null ? segments : segments.filter((segment) => segment.speaker === speaker)
  return [
    ...spoken.map((segment) => ({ ...segment, kind: 'segment' as const })),
    ...memos.map(({ id, timestampMs, content }) => ({
      id,
      timestamp: timestampMs,
      text: content,
      kind: 'memo' as const,
    })),
  ].sort((first, second) => first.timestamp - second.timestamp)
}

/** The earlier one of two that are equally near; -1 where there is none. */
export function nearestItemIndex(timeline: readonly { timestamp: number }[], timestampMs: number | null): number {
  if (timestampMs === null) return -1
  let nearest = -1
  let distance = Number.POSITIVE_INFINITY
  for (const [index, { timestamp }] of timeline.entries()) {
    const away = Math.abs(timestamp - timestampMs)
    if (away < distance) {
      nearest = index
      distance = away
    }
  }
  return nearest
}
