import { causeOf, ErrorCode, type IPCFailure } from '../../shared/errors.ts'
import { getFileTranscriptionService } from '../file-transcription/file-transcription-service.ts'
import { askForMediaFile } from '../file-transcription/media-file-dialog.ts'
import { handle } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { attachLiveSegmentEditor, editLiveSegment, liveSessionAsEdited } from './live-edits.ts'
import { importRecording } from './media-import.ts'
import { cancelMeetingChat, chatWithMeeting, clearMeetingChatHistory, getMeetingChatHistory } from './meeting-chat.ts'
import { deleteSession } from './meeting-deletion.ts'
import { getMeetingDocTemplateService } from './meeting-doc-template-service.ts'
import { generateDocument } from './meeting-documents.ts'
import { exportDocument, exportMarkdown, exportPdf, exportTranscript } from './meeting-exports.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import {
  deleteDocument,
  getDocuments,
  getSession,
  getSessions,
  updateDocument,
  updateTitle,
  updateTranscript,
} from './meeting-records.ts'
import { diarizeSession } from './speaker-diarization.ts'
import { polishTranscript } from './transcript-polish.ts'

const log = getLogger('meeting-mode-handlers')
const templateLog = getLogger('meeting-doc-template-handlers')

export function registerMeetingModeHandlers(): void {
  attachLiveSegmentEditor()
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
  handle(
    'meetingDocTemplate:create',
    logged('meetingDocTemplate create', (draft) => templates().create(draft), templateLog),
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
    logged('startRecording', (options) => meetings().startRecording(options)),
    { code: ErrorCode.MeetingAlreadyRecording, keepsCode: true },
  )
  const importFile = logged('importRecording', ({ filePath, language }: { filePath: string; language?: string }) =>
    importRecording(getFileTranscriptionService(), filePath, language),
  )
  handle(
    'meetingMode:importRecording',
    async (request) => {
      const filePath = request?.filePath || (await askForMediaFile())
      return importFile({ ...request, filePath })
    },
    { code: ErrorCode.MeetingProcessingFailed, keepsCode: true },
  )
  handle(
    'meetingMode:forceReset',
    logged('forceReset', () => meetings().forceReset()),
  )
  handle(
    'meetingMode:stopRecording',
    logged('stopRecording', () => meetings().stopRecording()),
    notRecording,
  )
  handle(
    'meetingMode:addMemo',
    logged('addMemo', ({ content, sessionId, meetingId }) => meetings().addMemo(content, sessionId ?? meetingId)),
    notRecording,
  )
  handle('meetingMode:getState', () => meetings().getStateInfo())
  handle('meetingMode:getLiveSession', liveSessionAsEdited)
  handle('meetingMode:editSegment', ({ sessionId, segmentId, text }) => editLiveSegment(sessionId, segmentId, text), {
    code: ErrorCode.MeetingTranscriptUpdateFailed,
    keepsCode: true,
  })
}

function registerRecords(): void {
  const notFound = { code: ErrorCode.MeetingSessionNotFound }
  const noDocument = { code: ErrorCode.MeetingDocumentNotFound }
  handle('meetingMode:getSessions', ({ page, pageSize }) => getSessions(page, pageSize))
  handle(
    'meetingMode:getSession',
    logged('getSession', ({ sessionId }) => getSession(sessionId)),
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
  handle(
    'meetingMode:generateDocument',
    logged('generateDocument', (request) => generateDocument(request)),
    { code: ErrorCode.MeetingDocGenerationFailed },
  )
  handle(
    'meetingMode:polishTranscript',
    logged('polishTranscript', ({ sessionId }) => polishTranscript(sessionId)),
    { code: ErrorCode.MeetingPolishFailed },
  )
  handle(
    'meetingMode:diarize',
    logged('diarize', ({ sessionId, numSpeakers }) => diarizeSession(sessionId, numSpeakers)),
    { code: ErrorCode.DiarizationFailed },
  )
  handle(
    'meetingChat:send',
    logged('meetingChat:send', ({ sessionId, message }) => chatWithMeeting(sessionId, message)),
    { code: ErrorCode.MeetingChatFailed },
  )
  handle('meetingChat:cancel', (meeting) => cancelMeetingChat(meeting?.sessionId))
  handle('meetingChat:clear', (meeting) => clearMeetingChatHistory(meeting?.sessionId))
  handle('meetingChat:getHistory', ({ sessionId }) => getMeetingChatHistory(sessionId))
}

function registerExports(): void {
  const exportFailed = { code: ErrorCode.MeetingExportFailed }
  handle(
    'meetingMode:exportPdf',
    logged('exportPdf', ({ sessionId }) => exportPdf(sessionId)),
    { code: ErrorCode.MeetingPdfFailed },
  )
  handle(
    'meetingMode:exportMarkdown',
    logged('exportMarkdown', ({ sessionId }) => exportMarkdown(sessionId)),
    exportFailed,
  )
  handle(
    'meetingMode:exportDocument',
    logged('exportDocument', ({ documentId, format, targetPath }) => exportDocument(documentId, format, targetPath)),
    { code: ErrorCode.MeetingDocExportFailed },
  )
  handle(
    'meetingMode:exportTranscript',
    logged('exportTranscript', ({ sessionId, targetPath }) => exportTranscript(sessionId, targetPath)),
    exportFailed,
  )
}

/** A failure is logged before it goes to the page. */
function logged<Argument, Answer>(
  operation: string,
  work: (argument: Argument) => Answer | Promise<Answer>,
  logger = log,
): (argument: Argument) => Promise<Answer | IPCFailure> {
  return async (argument) => {
    try {
      return await work(argument)
    } catch (thrown) {
      logger.error(`${operation} 실패: ${causeOf(thrown)}`)
      throw thrown
    }
  }
}
