import { asc, count, desc, eq } from 'drizzle-orm'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { MeetingDocument } from '../../shared/meetings/documents.ts'
import type { MeetingMemo, MeetingSessionDetail, MeetingSessionListPage } from '../../shared/meetings/meetings.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../data/tables.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLogger } from '../system/logger.ts'
import { meetingTranscripts, type TranscriptRevision } from './transcript-store.ts'

export type MeetingRow = typeof meetingSessions.$inferSelect

const log = getLogger('MeetingModeService')

export function getSessions(page: number, pageSize: number): MeetingSessionListPage {
  const database = getDatabase()
  const memoCount = database.$count(meetingMemos, eq(meetingMemos.sessionId, meetingSessions.id))
  const { id, title, status, startedAt, endedAt, durationMs, gaps } = meetingSessions
  const sessions = database
    .select({ id, title, status, startedAt, endedAt, durationMs, memoCount, gaps })
    .from(meetingSessions)
    .orderBy(desc(meetingSessions.createdAt), desc(meetingSessions.id))
    .limit(pageSize)
    .offset((page - 1) * pageSize)
    .all()
  const total = database.select({ total: count() }).from(meetingSessions).get()?.total ?? 0
  return { sessions, total, page, pageSize, totalPages: Math.ceil(total / pageSize) }
}

export function findMeeting(id: string): MeetingRow | undefined {
  return getDatabase().select().from(meetingSessions).where(eq(meetingSessions.id, id)).get()
}

export function meetingOrThrow(id: string): MeetingRow {
  const meeting = findMeeting(id)
  if (!meeting) throw noMeeting(id)
  return meeting
}

export function getSession(id: string): MeetingSessionDetail {
  const detail = loadSessionDetail(id)
  if (!detail) throw noMeeting(id)
  return detail
}

export function loadSessionDetail(id: string): MeetingSessionDetail | null {
  const meeting = findMeeting(id)
  if (!meeting) return null
  const { minutesJson, sttLatencyMs: _, llmLatencyMs: __, createdAt: ___, updatedAt: ____, ...shown } = meeting
  const memos = memosOf(id)
  return {
    ...shown,
    minutes: parseMinutes(id, minutesJson),
    memoCount: memos.length,
    memos,
    documents: getDocuments(id),
  }
}

export function memosOf(meetingId: string): MeetingMemo[] {
  const { id, sessionId, content, timestampMs, createdAt } = meetingMemos
  return getDatabase()
    .select({ id, sessionId, content, timestampMs, createdAt })
    .from(meetingMemos)
    .where(eq(sessionId, meetingId))
    .orderBy(asc(timestampMs), asc(createdAt))
    .all()
}

export function updateTitle(id: string, title: string): void {
  meetingOrThrow(id)
  getDatabase().update(meetingSessions).set({ title, updatedAt: Date.now() }).where(eq(meetingSessions.id, id)).run()
  syncQueue.pushOne('meetings', id, ['title'])
}

/** The user's own text always wins. */
export function updateTranscript(id: string, editedTranscript: string): void {
  if (meetingTranscripts.writeEdited(id, editedTranscript) === 'not-found') throw noMeeting(id)
  log.info(`전사 수정 저장: sessionId=${id}`)
}

export function readTranscript(id: string): TranscriptRevision {
  const transcript = meetingTranscripts.read(id)
  if (!transcript) throw new VyraError(ErrorCode.MeetingSessionNotFound, `세션 없음: ${id}`)
  return transcript
}

/** What was changed while the model worked isn't written over: its text is refused. */
export function writeRewrite(id: string, text: string, base: TranscriptRevision, failureCode: number): void {
  if (meetingTranscripts.writeEdited(id, text, base.revision) !== 'ok') {
    throw new VyraError(
      failureCode,
      '작업하는 동안 전사가 수정되어 결과를 저장하지 않았습니다. 다시 시도해 주세요.',
    ).because('meetings.failure.changed')
  }
  announceChange(id)
}

/** A language model takes so long that whoever asked for its text may have left the meeting and opened it again. */
function announceChange(sessionId: string): void {
  safeSendToRenderer('app:dataChanged', { type: 'meeting-changed', sessionId })
}

export function getDocuments(meetingId: string): MeetingDocument[] {
  return getDatabase()
    .select()
    .from(meetingDocuments)
    .where(eq(meetingDocuments.sessionId, meetingId))
    .orderBy(asc(meetingDocuments.createdAt), asc(meetingDocuments.id))
    .all()
}

export function getDocument(id: string): MeetingDocument {
  const document = getDatabase().select().from(meetingDocuments).where(eq(meetingDocuments.id, id)).get()
  if (!document) throw noDocument(id)
  return document
}

export function updateDocument(id: string, content: string): void {
  getDocument(id)
  getDatabase()
    .update(meetingDocuments)
    .set({ content, updatedAt: Date.now() })
    .where(eq(meetingDocuments.id, id))
    .run()
  syncQueue.pushOne('meeting_documents', id, ['content'])
  log.info(`문서 수정: docId=${id}`)
}

export function deleteDocument(id: string): void {
  // In one transaction: a deletion that the cloud never hears of would come back.
  getDatabase().transaction((database) => {
    if (database.delete(meetingDocuments).where(eq(meetingDocuments.id, id)).run().changes === 0) throw noDocument(id)
    syncQueue.pushDelete('meeting_documents', id)
  })
  emptyWriteAheadLog()
  log.info(`문서 삭제: docId=${id}`)
}

function parseMinutes(meetingId: string, json: string | null): unknown {
  if (!json) return null
  try {
    return JSON.parse(json)
  } catch {
    log.warn(`회의록 JSON 파싱 실패: sessionId=${meetingId}`)
    return null
  }
}

function noMeeting(id: string): VyraError {
  return new VyraError(ErrorCode.MeetingSessionNotFound, `세션을 찾을 수 없습니다: ${id}`)
}

function noDocument(id: string): VyraError {
  return new VyraError(ErrorCode.MeetingDocumentNotFound, `문서를 찾을 수 없습니다: ${id}`)
}
