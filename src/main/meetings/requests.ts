import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'
import { getMeetingDocTemplateService } from './meeting-doc-template-service.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'

export function registerMeetingSummaryHandlers(): void {
  handle('meetingSummary:getSummary', () => null)
  refuse(ErrorCode.MeetingSummaryGenerationFailed, 'Meeting summaries are not available in this version', [
    'meetingSummary:summarize',
    'meetingSummary:exportMarkdown',
  ])
}

export function registerMeetingModeHandlers(): void {
  handle('meetingMode:getState', () => getMeetingModeService().getStateInfo())
  handle('meetingMode:getLiveSession', () => null)
  handle('meetingMode:getSessions', ({ page, pageSize }) => ({ sessions: [], total: 0, page, pageSize, totalPages: 0 }))
  handle('meetingMode:getDocuments', () => [])
  handle('meetingMode:forceReset', () => undefined)
  handle('meetingChat:getHistory', () => [])
  handle('meetingChat:cancel', () => undefined)
  handle('meetingChat:clear', () => undefined)
  refuse(ErrorCode.MeetingProcessingFailed, 'Meetings are not available in this version', [
    'meetingMode:startRecording',
    'meetingMode:importRecording',
    'meetingMode:stopRecording',
    'meetingMode:addMemo',
    'meetingMode:getSession',
    'meetingMode:deleteSession',
    'meetingMode:updateTitle',
    'meetingMode:exportPdf',
    'meetingMode:exportMarkdown',
    'meetingMode:updateTranscript',
    'meetingMode:generateDocument',
    'meetingMode:updateDocument',
    'meetingMode:deleteDocument',
    'meetingMode:exportDocument',
    'meetingMode:exportTranscript',
    'meetingMode:editSegment',
    'meetingMode:polishTranscript',
    'meetingMode:diarize',
    'meetingChat:send',
  ])
}

export function registerMeetingDocTemplateHandlers(): void {
  handle('meetingDocTemplate:getAll', () => getMeetingDocTemplateService().getAll())
  refuse(ErrorCode.MeetingDocTemplateNotFound, 'Meeting documents are not available in this version', [
    'meetingDocTemplate:create',
    'meetingDocTemplate:update',
    'meetingDocTemplate:delete',
  ])
}
