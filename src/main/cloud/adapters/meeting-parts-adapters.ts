import { getDatabase } from '../../data/database.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { ApplyAnswer, TableAdapter } from '../sync-types.ts'
import { beginning, type Column, choice, count, integer, requiredText, text, textOr } from './columns.ts'
import { deleteRow, hasRow, listVersions, putRow, readRows } from './local-rows.ts'
import { receiveRow } from './receive-row.ts'
import { deleteRemote, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'
import { int, isUuid } from './values.ts'

const meetingId: Column<string> = {
  name: 'meeting_id',
  receive: (value) => (isUuid(value) ? value : undefined),
  send: (value) => value,
}

const memos = syncedRows<typeof meetingMemos.$inferSelect>(
  'meeting_memos',
  {
    sessionId: meetingId,
    content: requiredText('content'),
    timestampMs: count('timestamp_ms'),
    revision: {
      name: 'revision',
      receive: (value) => Math.max(1, int(value) ?? 1),
      send: (value) => value,
      sent: 'never',
    },
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(meetingMemos, ids),
)

export const meetingMemosAdapter: TableAdapter = {
  entity: 'meeting_memos',
  rows: memos,
  listLocalVersions: () =>
    getDatabase()
      .select({ id: meetingMemos.id, updatedAt: meetingMemos.updatedAt, createdAt: meetingMemos.createdAt })
      .from(meetingMemos)
      .all()
      .map(({ id, updatedAt, createdAt }) => ({ id, updatedAt: updatedAt ?? createdAt })),
  hasLocal: (id) => hasRow(meetingMemos, id),
  push: (context, ids) => sendRows(context, memos, ids),
  pushDeletes: (context, ids) => deleteRemote(context, 'meeting_memos', ids),
  applyRemote: receiveMemo,
  deleteLocal: (id) => deleteRow(meetingMemos, id),
}

function receiveMemo(row: RemoteRow): ApplyAnswer {
  return receiveRow(memos, row, {
    refuse({ sessionId, revision = 1 }, stored) {
      if (!hasLocalMeeting(sessionId)) return 'deferred'
      // The server counts edits: a lower number is an older text.
      return stored && revision < stored.revision && 'revision' in row ? false : undefined
    },
    put: (values, stored) => putRow(meetingMemos, values, stored),
  })
}

const documents = syncedRows<typeof meetingDocuments.$inferSelect>(
  'meeting_documents',
  {
    sessionId: meetingId,
    templateType: choice('template_type', meetingDocuments.templateType.enumValues),
    title: requiredText('title'),
    content: textOr('content', ''),
    promptUsed: text('prompt_used'),
    llmModel: text('llm_model'),
    llmLatencyMs: integer('llm_latency_ms'),
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(meetingDocuments, ids),
)

export const meetingDocumentsAdapter: TableAdapter = {
  entity: 'meeting_documents',
  rows: documents,
  listLocalVersions: () => listVersions(meetingDocuments),
  hasLocal: (id) => hasRow(meetingDocuments, id),
  push: (context, ids) => sendRows(context, documents, ids),
  pushDeletes: (context, ids) => deleteRemote(context, 'meeting_documents', ids),
  applyRemote: receiveDocument,
  deleteLocal: (id) => deleteRow(meetingDocuments, id),
}

function receiveDocument(row: RemoteRow): ApplyAnswer {
  return receiveRow(documents, row, {
    refuse: ({ sessionId }) => (hasLocalMeeting(sessionId) ? undefined : 'deferred'),
    put: (values, stored) => putRow(meetingDocuments, values, stored),
  })
}

function hasLocalMeeting(id: string | undefined): boolean {
  return id !== undefined && hasRow(meetingSessions, id)
}
