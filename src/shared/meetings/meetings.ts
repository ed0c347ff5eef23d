export type MeetingState = 'idle' | 'recording' | 'processing'
export type MeetingSessionStatus = 'recording' | 'processing' | 'completed' | 'error'

export interface MeetingStateInfo {
  state: MeetingState
  sessionId: string | null
  elapsedMs: number
  memoCount: number
  segmentCount: number
}

export interface MeetingSessionListItem {
  id: string
  title?: string | null
  status: MeetingSessionStatus
  startedAt: number
  endedAt: number | null
  durationMs: number | null
  memoCount: number
}

export interface MeetingSessionListPage {
  sessions: MeetingSessionListItem[]
  total: number
  page: number
  pageSize: number
  totalPages: number
}

export interface FileTranscriptionProgress {
  jobId: string
  currentChunk: number
  totalChunks: number
  percent: number
  currentText: string
}

export interface FileTranscriptionStateInfo {
  state: 'idle' | 'converting' | 'transcribing' | 'completed' | 'error'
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
