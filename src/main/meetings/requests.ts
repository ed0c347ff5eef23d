import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getFileTranscriptionService } from '../file-transcription/file-transcription-service.ts'
import { askForMediaFile } from '../file-transcription/media-file-dialog.ts'
import { handle } from '../ipc/handle.ts'
import { loggedBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'
import { exportDocument, exportMarkdown, exportPdf, exportTranscript } from './exports/meeting-exports.ts'
import { importRecording } from './media-import.ts'
import { soundBetween } from './meeting-audio.ts'
import { updateMemo } from './meeting-memos.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import {
  deleteDocument,
  getDocuments,
  getSession,
  getSessions,
  meetingOrThrow,
  updateDocument,
  updateTitle,
  updateTranscript,
} from './meeting-records.ts'
import { deleteSession } from './meeting-removal.ts'
import { getMissingWords } from './missing-words.ts'
import {
  cancelMeetingChat,
  chatWithMeeting,
  clearMeetingChatHistory,
  getMeetingChatHistory,
} from './model-work/meeting-chat.ts'
import { getMeetingDocTemplateService } from './model-work/meeting-doc-template-service.ts'
import { generateDocument } from './model-work/meeting-documents.ts'
import { diarizeSession } from './model-work/speaker-diarization.ts'
import { polishTranscript } from './model-work/transcript-polish.ts'

const log = getLogger('meeting-mode-handlers')
const templateLog = getLogger('meeting-doc-template-handlers')
const logged = loggedBy(log)

export function registerMeetingModeHandlers(): void {
  registerRecording()
  registerRecords()
  registerModelWork()
  registerExports()
  log.info('Meeting Mode IPC handlers registered')
}

export function registerMeetingDocTemplateHandlers(): void {
  const templates = getMeetingDocTemplateService
  const notFound = { code: ErrorCode.MeetingDocTemplateNotFound }
  handle('meetingDocTemplate:getAll', () => templates().getAll())
  handle('meetingDocTemplate:create', (draft) =>
    loggedBy(templateLog)('meetingDocTemplate create 실패:', () => templates().create(draft)),
  )
  handle('meetingDocTemplate:update', (changes) => templates().update(changes), notFound)
  handle('meetingDocTemplate:delete', ({ id }) => templates().delete(id), { ...notFound, keepsCode: true })
  templateLog.info('Meeting Doc Template IPC handlers registered')
}

function registerRecording(): void {
  const meetings = getMeetingModeService
  const notRecording = { code: ErrorCode.MeetingNotRecording, keepsCode: true }
  handle(
    'meetingMode:startRecording',
    (options) => logged('startRecording 실패:', () => meetings().startRecording(options)),
    { code: ErrorCode.MeetingAlreadyRecording, keepsCode: true },
  )
  handle(
    'meetingMode:importRecording',
    async (request) => {
      const filePath = request?.filePath || (await askForMediaFile())
      return logged('importRecording 실패:', () =>
        importRecording(getFileTranscriptionService(), filePath, request?.language),
      )
    },
    { code: ErrorCode.MeetingProcessingFailed, keepsCode: true },
  )
  handle('meetingMode:forceReset', () => logged('forceReset 실패:', () => meetings().forceReset()))
  handle(
    'meetingMode:stopRecording',
    () => logged('stopRecording 실패:', () => meetings().stopRecording()),
    notRecording,
  )
  handle(
    'meetingMode:addMemo',
    ({ content, sessionId, meetingId }) =>
      logged('addMemo 실패:', () => meetings().addMemo(content, sessionId ?? meetingId)),
    notRecording,
  )
  handle('meetingMode:getState', () => meetings().getStateInfo())
  handle('meetingMode:getLiveSession', () => meetings().getLiveSession())
  handle('meetingMode:editSegment', ({ sessionId, segmentId, text }) => correctLine(sessionId, segmentId, text), {
    code: ErrorCode.MeetingTranscriptUpdateFailed,
    keepsCode: true,
  })
}

const CORRECTION_FAILURES = {
  'not-live': { code: ErrorCode.MeetingNotRecording, message: '진행 중인 회의 세션이 아닙니다' },
  'unknown-segment': { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '수정할 발화를 찾을 수 없습니다' },
  empty: { code: ErrorCode.MeetingTranscriptUpdateFailed, message: '빈 내용으로는 수정할 수 없습니다' },
}

function correctLine(sessionId: string, segmentId: string, text: string): void {
  const result = getMeetingModeService().correctLine(sessionId, segmentId, text)
  if (result === 'ok') return
  log.warn(`editSegment 거부(${result}): sessionId=${sessionId}, segmentId=${segmentId}`)
  const { code, message } = CORRECTION_FAILURES[result]
  throw new VyraError(code, message)
}

function registerRecords(): void {
  handle('meetingMode:updateMemo', ({ memoId, content }) => updateMemo(memoId, content), {
    code: ErrorCode.DBWriteFailed,
  })
  const notFound = { code: ErrorCode.MeetingSessionNotFound }
  const noDocument = { code: ErrorCode.MeetingDocumentNotFound }
  handle('meetingMode:getSessions', ({ page, pageSize }) => getSessions(page, pageSize))
  handle('meetingMode:getSession', ({ sessionId }) => logged('getSession 실패:', () => getSession(sessionId)), notFound)
  handle(
    'meetingMode:getSound',
    ({ sessionId, fromMs, toMs }) => soundBetween(meetingOrThrow(sessionId).id, fromMs, toMs),
    notFound,
  )
  handle('meetingMode:deleteSession', ({ sessionId }) => deleteSession(sessionId), notFound)
  handle('meetingMode:updateTitle', ({ sessionId, title }) => updateTitle(sessionId, title), notFound)
  handle(
    'meetingMode:updateTranscript',
    ({ sessionId, editedTranscript }) => updateTranscript(sessionId, editedTranscript),
    { code: ErrorCode.MeetingTranscriptUpdateFailed },
  )
  handle('meetingMode:getDocuments', ({ sessionId }) => getDocuments(sessionId))
  handle('meetingMode:updateDocument', ({ documentId, content }) => updateDocument(documentId, content), noDocument)
  handle('meetingMode:deleteDocument', ({ documentId }) => deleteDocument(documentId), noDocument)
}

function registerModelWork(): void {
  handle('meetingMode:writeMissingWords', () => logged('writeMissingWords 실패:', () => getMissingWords().writeNow()), {
    code: ErrorCode.STTTranscriptionFailed,
    keepsCode: true,
  })
  handle(
    'meetingMode:generateDocument',
    (request) => logged('generateDocument 실패:', () => generateDocument(request)),
    { code: ErrorCode.MeetingDocGenerationFailed },
  )
  handle(
    'meetingMode:polishTranscript',
    ({ sessionId }) => logged('polishTranscript 실패:', () => polishTranscript(sessionId)),
    { code: ErrorCode.MeetingPolishFailed },
  )
  handle(
    'meetingMode:diarize',
    ({ sessionId, numSpeakers }) => logged('diarize 실패:', () => diarizeSession(sessionId, numSpeakers)),
    { code: ErrorCode.DiarizationFailed },
  )
  handle(
    'meetingChat:send',
    ({ sessionId, message }) => logged('meetingChat:send 실패:', () => chatWithMeeting(sessionId, message)),
    { code: ErrorCode.MeetingChatFailed },
  )
  handle('meetingChat:cancel', (meeting) => cancelMeetingChat(meeting?.sessionId))
  handle('meetingChat:clear', (meeting) => clearMeetingChatHistory(meeting?.sessionId))
  handle('meetingChat:getHistory', ({ sessionId }) => getMeetingChatHistory(sessionId))
}

function registerExports(): void {
  const exportFailed = { code: ErrorCode.MeetingExportFailed }
  handle('meetingMode:exportPdf', ({ sessionId }) => logged('exportPdf 실패:', () => exportPdf(sessionId)), {
    code: ErrorCode.MeetingPdfFailed,
  })
  handle(
    'meetingMode:exportMarkdown',
    ({ sessionId }) => logged('exportMarkdown 실패:', () => exportMarkdown(sessionId)),
    exportFailed,
  )
  handle(
    'meetingMode:exportDocument',
    ({ documentId, format, targetPath }) =>
      logged('exportDocument 실패:', () => exportDocument(documentId, format, targetPath)),
    { code: ErrorCode.MeetingDocExportFailed },
  )
  handle(
    'meetingMode:exportTranscript',
    ({ sessionId, targetPath }) => logged('exportTranscript 실패:', () => exportTranscript(sessionId, targetPath)),
    exportFailed,
  )
}
