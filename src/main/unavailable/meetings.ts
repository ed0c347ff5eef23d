import type { CaptionSessionSummary } from '../../shared/captions/captions.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { MeetingState, MeetingStateInfo } from '../../shared/meetings/meetings.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from './refuse.ts'

/** Meeting mode isn't part of this version: no meeting is ever recorded. */
const meetingMode = {
  isMeetingModeActive: (): boolean => false,
  getState: (): MeetingState => 'idle',
  getStateInfo: (): MeetingStateInfo => ({
    state: 'idle',
    sessionId: null,
    elapsedMs: 0,
    memoCount: 0,
    segmentCount: 0,
  }),
  recoverInterruptedSessions: (): number => 0,
  async shutdown(): Promise<void> {},
}
export function getMeetingModeService(): typeof meetingMode {
  return meetingMode
}

const meetingSummary = {
  async onCaptionSessionSaved(_summary: CaptionSessionSummary): Promise<void> {},
}
export function getMeetingSummaryService(): typeof meetingSummary {
  return meetingSummary
}

const documentTemplates = { getAll: (): unknown[] => [] }
export function getMeetingDocTemplateService(): typeof documentTemplates {
  return documentTemplates
}

export function registerFileTranscriptionHandlers(): void {
  handle('fileTranscription:getState', () => ({ state: 'idle' as const, jobId: null, progress: null }))
  handle('fileTranscription:cancel', () => undefined)
  refuse(ErrorCode.FileTranscriptionChunkFailed, 'Transcribing files is not available in this version', [
    'fileTranscription:start',
  ])
}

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
