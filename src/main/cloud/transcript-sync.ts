import { parseTranscriptLines } from '../../shared/meetings/transcript-lines.ts'
import type { meetingSessions } from '../data/tables.ts'
import type { RemoteRow } from './remote-port.ts'
import type { SyncContext } from './sync-types.ts'

const SEGMENT_BATCH = 500

type Texts = Pick<typeof meetingSessions.$inferSelect, 'id' | 'rawTranscript' | 'editedTranscript'>

/**
 * Mirrors a meeting's transcript line by line for devices that show it. What is left over of a longer one goes last, so
 * that nobody sees it empty in between.
 */
export async function pushMeetingSegments({ remote }: SyncContext, meeting: Texts): Promise<void> {
  const rows = meetingSegmentsToRemote(meeting)
  if (rows.length === 0) return
  for (let start = 0; start < rows.length; start += SEGMENT_BATCH) {
    await remote.upsert('transcripts', rows.slice(start, start + SEGMENT_BATCH), 'meeting_id,segment_index')
  }
  await remote.deleteChildrenFrom({
    table: 'transcripts',
    parentColumn: 'meeting_id',
    parentId: meeting.id,
    indexColumn: 'segment_index',
    fromIndex: rows.length,
  })
}

function meetingSegmentsToRemote({ id, rawTranscript, editedTranscript }: Texts): RemoteRow[] {
  const edited = Boolean(editedTranscript?.trim())
  const lines = parseTranscriptLines(edited ? editedTranscript : rawTranscript)
  return lines.map(({ timestampMs, text, speaker }, index) => {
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
}
