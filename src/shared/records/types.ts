export const HISTORY_MODES = ['dictation', 'translate', 'command', 'caption', 'file-transcription'] as const
export type HistoryMode = (typeof HISTORY_MODES)[number]

export const HISTORY_STATUSES = ['completed', 'cancelled', 'error'] as const
type HistoryStatus = (typeof HISTORY_STATUSES)[number]

/** One finished dictation, caption run or file transcription. Times are milliseconds since the epoch. */
export interface HistoryEntry {
  id: string
  title?: string | null
  /** As recognised, before any rewriting. */
  originalText: string
  polishedText?: string | null
  focusedApp?: string | null
  focusedAppName?: string | null
  focusedAppWindowTitle?: string | null
  mode: HistoryMode
  status: HistoryStatus
  errorCode?: string | null
  /** The recording; for a file transcription, the user's own media file. */
  audioLocalPath?: string | null
  /** In seconds. */
  duration: number
  detectedLanguage?: string | null
  micDevice?: string | null
  wordCount: number
  sttModel?: string | null
  llmModel?: string | null
  sttLatencyMs?: number | null
  llmLatencyMs?: number | null
  createdAt: number
  updatedAt: number
  appVersion: string
  /** Markdown, written later by the meeting summaries. */
  summaryText?: string | null
  isFavorite: boolean
}

type GivenAtCreation = Omit<HistoryEntry, 'id' | 'title' | 'summaryText' | 'updatedAt'>
/** What a creator passes; whatever is left out takes its default. */
export type NewHistoryEntry = Pick<GivenAtCreation, 'originalText' | 'duration'> & Partial<GivenAtCreation>

export interface HistoryQueryParams {
  /** From 0. */
  page?: number
  /** 50 when left out. */
  pageSize?: number
  /** Newest first unless "asc". */
  sortOrder?: 'asc' | 'desc'
  /** A mode; or "all", "file" (transcribed files) or "commandTranslate" (what either made). */
  mode?: string
  isFavorite?: boolean
  tag?: string
  search?: string
  /** Read where `search` is left out. */
  query?: string
  beforeCreatedAt?: number
}

export interface HistorySearchParams {
  query: string
  page: number
  pageSize: number
}

export interface HistoryListPage {
  entries: HistoryEntry[]
  /** Matching entries on all pages together. */
  total: number
  page: number
  pageSize: number
  totalPages: number
}

/** A field that is left out stays as it is; `title` and `polishedText` without a value are cleared. */
export interface HistoryUpdate {
  id: string
  title?: string | null
  polishedText?: string | null
  originalText?: string
}

/** Counts completed entries only; a day is a calendar day of this machine. */
export interface HistoryStatsSummary {
  totalRecordingTimeMs: number
  totalWordCount: number
  totalSessionCount: number
  todayRecordingTimeMs: number
  todayWordCount: number
  todaySessionCount: number
  streakDays: number
}

/** What the main window plays for an entry. */
export type HistoryAudioSource =
  | { kind: 'local'; bytes: Uint8Array; mimeType: string }
  /** A signed address that is valid for 300 seconds, or that of a large file on this device. */
  | { kind: 'remote'; url: string }

export interface MemoTag {
  id: string
  historyId: string
  /** In its normalised form. */
  tag: string
  createdAt: number
}

export interface MemoTagCount {
  tag: string
  count: number
}

export interface MemoTagSearchParams {
  tag: string
  page: number
  pageSize: number
}

export interface MemoExportRequest {
  tag?: string
  mode?: string
  isFavorite?: boolean
  search?: string
  format?: 'markdown'
  includeUntagged?: boolean
}

export interface UnifiedSearchParams {
  query: string
  /** 30 when left out, 50 at most. */
  limit?: number
}

export interface UnifiedSearchResult {
  source: 'record' | 'meeting'
  id: string
  title?: string | null
  /** The piece of text around the match. */
  excerpt: string
  matchedField: 'title' | 'content' | 'transcript'
  /** An entry's creation, a meeting's start. */
  occurredAt: number
  /** Where in a meeting's recording the match is, unless only its title matches. */
  timestampMs?: number
}

export interface UnifiedSearchReply {
  /** As it was searched for. */
  query: string
  results: UnifiedSearchResult[]
  /** All matches, beyond the limit too. */
  total: number
}
