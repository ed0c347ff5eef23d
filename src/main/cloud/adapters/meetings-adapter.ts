import { meetingSessions } from '../../data/tables.ts'
import { deleteMeetingLocally } from '../../meetings/meeting-removal.ts'
import { syncStateRecordingLedger } from '../../meetings/recording/local-recording-ledger.ts'
import { purgeRemoteAudio } from '../audio-sync.ts'
import type { TableAdapter } from '../sync-types.ts'
import { pushMeetingSegments } from '../transcript-sync.ts'
import { beginning, choice, integer, json, moment, STAYS_HERE, text } from './columns.ts'
import { hasRow, listVersions, putRow, readRows } from './local-rows.ts'
import { receiveRow } from './receive-row.ts'
import { deleteRemote, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'

const rows = syncedRows<typeof meetingSessions.$inferSelect>(
  'meetings',
  {
    title: text('title'),
    status: choice('status', meetingSessions.status.enumValues),
    startedAt: beginning('started_at'),
    endedAt: moment('ended_at'),
    durationMs: integer('duration_ms'),
    rawTranscript: text('raw_transcript'),
    editedTranscript: text('edited_transcript'),
    minutesMarkdown: text('minutes_markdown'),
    minutesJson: json('minutes_json'),
    sttModel: text('stt_model'),
    llmModel: text('llm_model'),
    sttLatencyMs: integer('stt_latency_ms'),
    llmLatencyMs: integer('llm_latency_ms'),
    errorMessage: text('error_message'),
    gaps: STAYS_HERE,
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(meetingSessions, ids),
)

export const meetingsAdapter: TableAdapter = {
  entity: 'meetings',
  rows,
  listLocalVersions: () => listVersions(meetingSessions),
  hasLocal: (id) => hasRow(meetingSessions, id),
  isInProgress: (id) => syncStateRecordingLedger.isLocal(id),
  push: (context, ids) =>
    sendRows(context, rows, ids, {
      async follow(meeting, columns) {
        if (columns.some((name) => name.endsWith('_transcript'))) await pushMeetingSegments(context, meeting)
      },
    }),
  async pushDeletes(context, ids) {
    await purgeRemoteAudio(context, 'meeting_id', ids)
    return deleteRemote(context, 'meetings', ids)
  },
  applyRemote: (row) =>
    receiveRow(rows, row, {
      // What is being recorded here knows better than a copy that was sent earlier.
      keeps: ({ id }) =>
        syncStateRecordingLedger.isLocal(id)
          ? ['status', 'rawTranscript', 'editedTranscript', 'endedAt', 'durationMs']
          : [],
      put: (values, stored) => putRow(meetingSessions, values, stored),
    }),
  deleteLocal: (id) => deleteMeetingLocally(id),
}
