import type { CaptionSegment } from '../captions/captions.ts'
import type { SerializedError } from '../errors.ts'
import type { MeetingDocument } from './documents.ts'
import type { RecordingGaps } from './recording-gaps.ts'

export type MeetingState = 'idle' | 'recording' | 'processing'
export type MeetingSessionStatus = 'recording' | 'processing' | 'completed' | 'error'

/** What a recording is short of while it goes on, and why. */
export interface RecordingProblem {
  kind: 'disk' | 'microphone' | 'recogniser'
  error: SerializedError
}

export interface MeetingStateInfo {
  state: MeetingState
  sessionId: string | null
  elapsedMs: number
  memoCount: number
  segmentCount: number
  /** Whether a recording from a file becomes a meeting, which keeps new ones waiting. */
  isImporting: boolean
  problems: readonly RecordingProblem[]
}

export interface MeetingSessionListItem {
  id: string
  title: string | null
  status: MeetingSessionStatus
  startedAt: number
  endedAt: number | null
  durationMs: number | null
  memoCount: number
  gaps: RecordingGaps | null
}

export interface MeetingSessionListPage {
  sessions: MeetingSessionListItem[]
  total: number
  page: number
  pageSize: number
  totalPages: number
}

/** The recording that runs now. */
export interface MeetingLiveSession {
  sessionId: string
  state: MeetingState
  startedAt: number
  elapsedMs: number
  segments: CaptionSegment[]
  memos: MeetingMemo[]
}

export interface MeetingMemo {
  id: string
  sessionId: string
  content: string
  /** From the start of the recording. */
  timestampMs: number
  createdAt: number
}

export interface MeetingSessionDetail extends MeetingSessionListItem {
  rawTranscript: string | null
  /** What the user or a language model made of the raw one; null until the first change. */
  editedTranscript: string | null
  minutesMarkdown: string | null
  minutes: unknown
  memos: MeetingMemo[]
  documents: MeetingDocument[]
  sttModel: string | null
  llmModel: string | null
  errorMessage: string | null
}

export interface MeetingProcessingProgress {
  sessionId: string
  step: 'merging' | 'saving' | 'notifying'
  percent: number
}

/** Of work that a language model does on a saved meeting. */
export interface MeetingTaskProgress {
  sessionId: string
  percent: number
}

export interface FileTranscriptionProgress {
  jobId: string
  currentChunk: number
  totalChunks: number
  percent: number
  currentText: string
}

export type FileTranscriptionState = 'idle' | 'converting' | 'transcribing' | 'completed' | 'error'

export interface FileTranscriptionStateInfo {
  state: FileTranscriptionState
  jobId: string | null
  progress: FileTranscriptionProgress | null
}

export interface FileTranscriptionResult {
  jobId: string
  filePath: string
  fileName: string
  fullText: string
  segments: { text: string; start: number; end: number; confidence: number }[]
  totalDurationSec: number
  processingTimeMs: number
}
