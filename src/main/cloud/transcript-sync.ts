import { parseTranscriptLines } from '../../shared/meetings/transcript-lines.ts'
import type { meetingSessions } from '../data/tables.ts'
import type { RemoteRow } from './sync-remote.ts'
import type { SyncContext } from './sync-types.ts'

const BATCH_SIZE = 500

/**
 * Mirrors a meeting's transcript line by line for devices that show it. What is left over of a longer one goes
 * last, so that nobody sees the transcript empty in between.
 */
export async function pushMeetingSegments(
  { remote }: SyncContext,
  { id, rawTranscript, editedTranscript }: typeof meetingSessions.$inferSelect,
): Promise<void> {
  const edited = Boolean(editedTranscript?.trim())
  const lines = parseTranscriptLines(edited ? editedTranscript : rawTranscript)
  if (lines.length === 0) return
  const rows = lines.map(({ timestampMs, text, speaker }, index): RemoteRow => {
    const duration = (lines[index + 1]?.timestampMs ?? timestampMs) - timestampMs
    return {
      meeting_id: id,
      segment_index: index,
      timestamp_ms: timestampMs,
      duration_ms: duration > 0 ? duration : null,
      text,
      speaker,
      edited,
    }
  })
  for (let start = 0; start < rows.length; start += BATCH_SIZE) {
    await remote.upsert('transcripts', rows.slice(start, start + BATCH_SIZE), 'meeting_id,segment_index')
  }
  await remote.deleteChildrenFrom({
    table: 'transcripts',
    parentColumn: 'meeting_id',
    parentId: id,
    indexColumn: 'segment_index',
    fromIndex: rows.length,
  })
}
