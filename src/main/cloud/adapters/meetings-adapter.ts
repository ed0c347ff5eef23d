import { meetingSessions } from '../../data/tables.ts'
import { syncStateRecordingLedger } from '../../meetings/local-recording-ledger.ts'
import { removeMeeting } from '../../meetings/meeting-removal.ts'
import { purgeRemoteAudio } from '../audio-sync.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { TableAdapter } from '../sync-types.ts'
import { pushMeetingSegments } from '../transcript-sync.ts'
import { hasRow, listVersions, readRows, storeRemoteRow } from './local-rows.ts'
import { deleteRemote, missingAsDone, outcomeOf, upsertIsolated } from './upload.ts'
import { int, iso, isUuid, ms, nullableIso, nullableMs, oneOf, parseJsonOrNull, str } from './values.ts'

const MEETING_STATUSES = ['recording', 'processing', 'completed', 'error'] as const

export const meetingsAdapter: TableAdapter = {
  entity: 'meetings',
  pull: {},
  listLocalVersions: () => listVersions(meetingSessions),
  hasLocal: (id) => hasRow(meetingSessions, id),
  isInProgress: (id) => syncStateRecordingLedger.isLocal(id),
  async push(context, ids) {
    const meetings = readRows(meetingSessions, ids)
    const payloads = meetings.map((meeting) => ({ id: meeting.id, row: meetingToRemote(meeting, context.userId) }))
    const outcomes = await upsertIsolated(context, 'meetings', payloads)
    for (const outcome of outcomes) {
      const meeting = meetings.find(({ id }) => id === outcome.id)
      if (meeting && !outcome.error) outcome.error = await outcomeOf(() => pushMeetingSegments(context, meeting))
    }
    return [...outcomes, ...missingAsDone(ids, payloads)]
  },
  async pushDeletes(context, ids) {
    await purgeRemoteAudio(context, 'meeting_id', ids)
    return deleteRemote(context, 'meetings', ids)
  },
  applyRemote(row) {
    const { id } = row
    const status = oneOf(row.status, MEETING_STATUSES)
    if (!isUuid(id) || !status) return false
    const updatedAt = ms(row.updated_at, Date.now())
    const minutes = row.minutes_json ?? null
    const progress = {
      status,
      rawTranscript: str(row.raw_transcript),
      editedTranscript: str(row.edited_transcript),
      endedAt: nullableMs(row.ended_at),
      durationMs: int(row.duration_ms),
    }
    const values = {
      title: str(row.title),
      startedAt: ms(row.started_at, updatedAt),
      minutesMarkdown: str(row.minutes_markdown),
      minutesJson: minutes === null ? null : JSON.stringify(minutes),
      sttModel: str(row.stt_model),
      llmModel: str(row.llm_model),
      sttLatencyMs: int(row.stt_latency_ms),
      llmLatencyMs: int(row.llm_latency_ms),
      errorMessage: str(row.error_message),
      updatedAt,
    }
    const createdAt = ms(row.created_at, updatedAt)
    // What is being recorded here knows better than a copy that was sent earlier.
    return hasRow(meetingSessions, id) && syncStateRecordingLedger.isLocal(id)
      ? storeRemoteRow(meetingSessions, id, values, {})
      : storeRemoteRow(meetingSessions, id, { ...values, ...progress }, { createdAt })
  },
  deleteLocal: (id) => removeMeeting(id),
}

function meetingToRemote(meeting: typeof meetingSessions.$inferSelect, userId: string): RemoteRow {
  return {
    id: meeting.id,
    user_id: userId,
    title: meeting.title,
    status: meeting.status,
    started_at: iso(meeting.startedAt),
    ended_at: nullableIso(meeting.endedAt),
    duration_ms: int(meeting.durationMs),
    raw_transcript: meeting.rawTranscript,
    edited_transcript: meeting.editedTranscript,
    minutes_markdown: meeting.minutesMarkdown,
    minutes_json: parseJsonOrNull(meeting.minutesJson),
    stt_model: meeting.sttModel,
    llm_model: meeting.llmModel,
    stt_latency_ms: int(meeting.sttLatencyMs),
    llm_latency_ms: int(meeting.llmLatencyMs),
    error_message: meeting.errorMessage,
    created_at: iso(meeting.createdAt),
  }
}
