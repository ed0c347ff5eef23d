import type { CaptionSegment, CaptionSegmentUpdate } from '../../captions/captions.ts'
import type { SerializedError } from '../../errors.ts'
import type { MeetingChatAnswer, MeetingChatDelta, MeetingChatFailure, MeetingChatTurn } from '../../meetings/chat.ts'
import type {
  DocumentRequest,
  MeetingDocTemplate,
  MeetingDocTemplateDraft,
  MeetingDocument,
  MeetingDocumentFormat,
} from '../../meetings/documents.ts'
import type {
  FileTranscriptionProgress,
  FileTranscriptionResult,
  FileTranscriptionStateInfo,
  MeetingLiveSession,
  MeetingMemo,
  MeetingProcessingProgress,
  MeetingSessionDetail,
  MeetingSessionListPage,
  MeetingStateInfo,
  MeetingTaskProgress,
} from '../../meetings/meetings.ts'
import type { MeetingSummaryProgress, MeetingSummaryResult } from '../../meetings/summary.ts'
import { request, toMainWindow, withoutPage } from '../channel.ts'

interface OfMeeting {
  sessionId: string
}

export const meetingsChannels = {
  FILE_TRANSCRIPTION: {
    'fileTranscription:start': request<{ filePath?: string; language?: string }, FileTranscriptionResult>(),
    'fileTranscription:cancel': request(),
    'fileTranscription:getState': request<void, FileTranscriptionStateInfo>(),
    'fileTranscription:progress': toMainWindow<FileTranscriptionProgress>(),
    'fileTranscription:complete': toMainWindow<FileTranscriptionResult>(),
    'fileTranscription:error': toMainWindow<SerializedError>(),
  },
  MEETING_SUMMARY: {
    'meetingSummary:summarize': withoutPage(request<{ historyId: string }, MeetingSummaryResult>()),
    'meetingSummary:getSummary': withoutPage(request<{ historyId: string }, MeetingSummaryResult | null>()),
    'meetingSummary:exportMarkdown': withoutPage(request<{ historyId: string }, string>()),
    'meetingSummary:summaryReady': withoutPage(toMainWindow<MeetingSummaryResult>()),
    'meetingSummary:progress': withoutPage(toMainWindow<MeetingSummaryProgress>()),
  },
  MEETING_MODE: {
    'meetingMode:startRecording': request<{ force?: boolean } | undefined, { sessionId: string; startedAt: number }>(),
    'meetingMode:importRecording': request<
      { filePath?: string; language?: string } | undefined,
      MeetingSessionDetail
    >(),
    'meetingMode:stopRecording': request(),
    'meetingMode:addMemo': request<{ content: string; sessionId?: string; meetingId?: string }, MeetingMemo>(),
    /** A blank one goes. Answers null when the note isn't there any more. */
    'meetingMode:updateMemo': request<{ memoId: string; content: string }, MeetingMemo | null>(),
    'meetingMode:writeMissingWords': request(),
    'meetingMode:getState': request<void, MeetingStateInfo>(),
    'meetingMode:getSessions': request<{ page: number; pageSize: number }, MeetingSessionListPage>(),
    'meetingMode:getSession': request<OfMeeting, MeetingSessionDetail>(),
    /** A WAV file of that part of the recording; none where this device hasn't got it. */
    'meetingMode:getSound': request<OfMeeting & { fromMs: number; toMs: number }, Uint8Array | undefined>(),
    'meetingMode:deleteSession': request<OfMeeting>(),
    'meetingMode:updateTitle': request<OfMeeting & { title: string }>(),
    'meetingMode:exportPdf': request<OfMeeting, string>(),
    'meetingMode:exportMarkdown': request<OfMeeting, string>(),
    'meetingMode:updateTranscript': request<OfMeeting & { editedTranscript: string }>(),
    'meetingMode:generateDocument': request<DocumentRequest, MeetingDocument>(),
    'meetingMode:getDocuments': withoutPage(request<OfMeeting, MeetingDocument[]>()),
    'meetingMode:updateDocument': request<{ documentId: string; content: string }>(),
    'meetingMode:deleteDocument': request<{ documentId: string }>(),
    'meetingMode:exportDocument': request<
      { documentId: string; format: MeetingDocumentFormat; targetPath?: string },
      string
    >(),
    'meetingMode:exportTranscript': request<OfMeeting & { targetPath?: string }, string>(),
    'meetingMode:editSegment': request<OfMeeting & { segmentId: string; text: string }>(),
    'meetingMode:polishTranscript': request<OfMeeting, string>(),
    'meetingMode:diarize': request<OfMeeting & { numSpeakers?: number }>(),
    'meetingMode:forceReset': withoutPage(request()),
    'meetingMode:getLiveSession': request<void, MeetingLiveSession | null>(),
    'meetingMode:stateChanged': toMainWindow<MeetingStateInfo>(),
    'meetingMode:segment': toMainWindow<CaptionSegment>(),
    'meetingMode:segmentUpdated': toMainWindow<CaptionSegmentUpdate>(),
    'meetingMode:processingProgress': toMainWindow<MeetingProcessingProgress>(),
    'meetingMode:sessionCompleted': toMainWindow<MeetingSessionDetail>(),
    'meetingMode:docGeneratingProgress': toMainWindow<MeetingTaskProgress & { templateId: string }>(),
    'meetingMode:diarizationProgress': withoutPage(toMainWindow<MeetingTaskProgress>()),
    'meetingMode:error': toMainWindow<SerializedError>(),
    'meetingMode:audioLevel': toMainWindow<{ level: number }>(),
  },
  MEETING_DOC_TEMPLATE: {
    'meetingDocTemplate:getAll': request<void, MeetingDocTemplate[]>(),
    'meetingDocTemplate:create': withoutPage(request<MeetingDocTemplateDraft, MeetingDocTemplate>()),
    'meetingDocTemplate:update': withoutPage(
      request<{ id: string } & Partial<MeetingDocTemplateDraft>, MeetingDocTemplate>(),
    ),
    'meetingDocTemplate:delete': withoutPage(request<{ id: string }>()),
  },
  MEETING_CHAT: {
    'meetingChat:send': request<OfMeeting & { message: string }>(),
    'meetingChat:cancel': request<Partial<OfMeeting> | undefined>(),
    'meetingChat:clear': request<Partial<OfMeeting> | undefined>(),
    'meetingChat:getHistory': request<OfMeeting, MeetingChatTurn[]>(),
    'meetingChat:delta': toMainWindow<MeetingChatDelta>(),
    'meetingChat:message': toMainWindow<MeetingChatAnswer>(),
    'meetingChat:error': toMainWindow<MeetingChatFailure>(),
  },
} as const
