import { getDatabase } from '../../data/database.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { TableAdapter } from '../sync-types.ts'
import { deleteRow, hasRow, listVersions, readRows, storeRemoteRow } from './local-rows.ts'
import { deleteRemote, pushRows } from './upload.ts'
import { int, iso, isUuid, ms, oneOf, str } from './values.ts'

const DOCUMENT_TYPES = ['minutes', 'report', 'idea-note', 'custom', 'mindmap'] as const

export const meetingMemosAdapter: TableAdapter = {
  entity: 'meeting_memos',
  pull: {},
  listLocalVersions: () =>
    getDatabase()
      .select({ id: meetingMemos.id, updatedAt: meetingMemos.updatedAt, createdAt: meetingMemos.createdAt })
      .from(meetingMemos)
      .all()
      .map(({ id, updatedAt, createdAt }) => ({ id, updatedAt: updatedAt ?? createdAt })),
  hasLocal: (id) => hasRow(meetingMemos, id),
  push: (context, ids) => pushRows(context, 'meeting_memos', { table: meetingMemos, ids }, meetingMemoToRemote),
  pushDeletes: (context, ids) => deleteRemote(context, 'meeting_memos', ids),
  applyRemote(row) {
    const { id, meeting_id: sessionId } = row
    const content = str(row.content)
    if (!isUuid(id) || !isUuid(sessionId) || content === null) return false
    if (!hasLocalMeeting(sessionId)) return 'deferred'
    const remoteRevision = Math.max(1, int(row.revision) ?? 1)
    const [local] = readRows(meetingMemos, [id])
    // The server counts edits: a lower number is an older text, unless it doesn't count at all.
    if (local && 'revision' in row && remoteRevision < local.revision) return false
    const createdAt = ms(row.created_at, Date.now())
    const values = {
      sessionId,
      content,
      timestampMs: int(row.timestamp_ms) ?? 0,
      revision: Math.max(remoteRevision, local?.revision ?? 1),
      updatedAt: ms(row.updated_at, createdAt),
    }
    return storeRemoteRow(meetingMemos, id, values, { createdAt })
  },
  deleteLocal: (id) => deleteRow(meetingMemos, id),
}

export const meetingDocumentsAdapter: TableAdapter = {
  entity: 'meeting_documents',
  pull: {},
  listLocalVersions: () => listVersions(meetingDocuments),
  hasLocal: (id) => hasRow(meetingDocuments, id),
  push: (context, ids) =>
    pushRows(context, 'meeting_documents', { table: meetingDocuments, ids }, meetingDocumentToRemote),
  pushDeletes: (context, ids) => deleteRemote(context, 'meeting_documents', ids),
  applyRemote(row) {
    const { id, meeting_id: sessionId } = row
    const templateType = oneOf(row.template_type, DOCUMENT_TYPES)
    const title = str(row.title)
    if (!isUuid(id) || !isUuid(sessionId) || !templateType || title === null) return false
    if (!hasLocalMeeting(sessionId)) return 'deferred'
    const updatedAt = ms(row.updated_at, Date.now())
    const values = {
      sessionId,
      templateType,
      title,
      content: str(row.content) ?? '',
      promptUsed: str(row.prompt_used),
      llmModel: str(row.llm_model),
      llmLatencyMs: int(row.llm_latency_ms),
      updatedAt,
    }
    return storeRemoteRow(meetingDocuments, id, values, { createdAt: ms(row.created_at, updatedAt) })
  },
  deleteLocal: (id) => deleteRow(meetingDocuments, id),
}

function hasLocalMeeting(id: string): boolean {
  return hasRow(meetingSessions, id)
}

function meetingMemoToRemote(memo: typeof meetingMemos.$inferSelect, userId: string): RemoteRow {
  return {
    id: memo.id,
    user_id: userId,
    meeting_id: memo.sessionId,
    content: memo.content,
    timestamp_ms: Math.round(memo.timestampMs),
    created_at: iso(memo.createdAt),
  }
}

function meetingDocumentToRemote(document: typeof meetingDocuments.$inferSelect, userId: string): RemoteRow {
  return {
    id: document.id,
    user_id: userId,
    meeting_id: document.sessionId,
    template_type: document.templateType,
    title: document.title,
    content: document.content,
    prompt_used: document.promptUsed,
    llm_model: document.llmModel,
    llm_latency_ms: int(document.llmLatencyMs),
    created_at: iso(document.createdAt),
  }
}
