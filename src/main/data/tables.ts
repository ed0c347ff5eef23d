import { blob, integer, primaryKey, real, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { DICTIONARY_CATEGORIES } from '../../shared/dictionary/types.ts'
import { KNOWLEDGE_FILE_TYPES } from '../../shared/knowledge/knowledge-state.ts'
import type { RecordingGaps } from '../../shared/meetings/recording-gaps.ts'
import { HISTORY_MODES, HISTORY_STATUSES } from '../../shared/records/types.ts'

/**
 * The tables as the services read and write them. They create nothing: what a database file holds is
 * decided by table-scripts.ts and the migrations in schema.ts.
 */

const TEXT_SOURCES = ['typed', 'zared', 'suggestion', 'clipboard'] as const

export const history = sqliteTable('history', {
  id: text('id').primaryKey(),
  title: text('title'),
  originalText: text('original_text').notNull(),
  polishedText: text('polished_text'),
  focusedApp: text('focused_app'),
  focusedAppName: text('focused_app_name'),
  focusedAppWindowTitle: text('focused_app_window_title'),
  mode: text('mode', { enum: HISTORY_MODES }).notNull().default('dictation'),
  status: text('status', { enum: HISTORY_STATUSES }).notNull().default('completed'),
  errorCode: text('error_code'),
  audioLocalPath: text('audio_local_path'),
  /** In seconds. */
  duration: real('duration').notNull(),
  detectedLanguage: text('detected_language'),
  micDevice: text('mic_device'),
  wordCount: integer('word_count').notNull().default(0),
  sttModel: text('stt_model'),
  llmModel: text('llm_model'),
  sttLatencyMs: integer('stt_latency_ms'),
  llmLatencyMs: integer('llm_latency_ms'),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
  appVersion: text('app_version').notNull().default('1.0.0'),
  summaryText: text('summary_text'),
  isFavorite: integer('is_favorite', { mode: 'boolean' }).notNull().default(false),
})

export const dictionary = sqliteTable('dictionary', {
  id: text('id').primaryKey(),
  word: text('word').notNull(),
  pronunciation: text('pronunciation'),
  category: text('category', { enum: DICTIONARY_CATEGORIES }).notNull().default('user'),
  usageCount: integer('usage_count').notNull().default(0),
  lastUsedAt: integer('last_used_at'),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** Running totals in the one row with id 1. */
export const stats = sqliteTable('stats', {
  id: integer('id').primaryKey(),
  totalDuration: real('total_duration').notNull().default(0),
  totalWords: integer('total_words').notNull().default(0),
  sessionCount: integer('session_count').notNull().default(0),
  streakDays: integer('streak_days').notNull().default(0),
  lastSessionAt: integer('last_session_at'),
  lastUpdated: integer('last_updated').notNull(),
})

export const memoTags = sqliteTable('memo_tags', {
  id: text('id').primaryKey(),
  historyId: text('history_id').notNull(),
  tag: text('tag').notNull(),
  createdAt: integer('created_at').notNull(),
})

export const ragDocuments = sqliteTable('rag_documents', {
  id: text('id').primaryKey(),
  fileName: text('file_name').notNull(),
  filePath: text('file_path').notNull(),
  fileType: text('file_type', { enum: KNOWLEDGE_FILE_TYPES }).notNull(),
  chunkCount: integer('chunk_count').notNull().default(0),
  indexed: integer('indexed', { mode: 'boolean' }).notNull().default(false),
  indexedAt: integer('indexed_at'),
  addedAt: integer('added_at').notNull(),
})

export const ragChunks = sqliteTable('rag_chunks', {
  id: text('id').primaryKey(),
  documentId: text('document_id').notNull(),
  content: text('content').notNull(),
  /** A vector of early versions as a JSON list of numbers, else empty. */
  embedding: text('embedding').notNull(),
  /** The same as 32-bit little-endian floats. */
  embeddingBlob: blob('embedding_blob', { mode: 'buffer' }),
  chunkIndex: integer('chunk_index').notNull(),
})

/** What passages are found by, apart from their texts: a question reads all of it. `rag_words` has the same ids. */
export const ragVectors = sqliteTable('rag_vectors', {
  id: integer('id').primaryKey(),
  chunkId: text('chunk_id').notNull(),
  documentId: text('document_id').notNull(),
  /** The model that made the vector: those of two can't be compared. */
  model: text('model').notNull(),
  /** Its direction in bytes from -127 to 127. */
  vector: blob('vector', { mode: 'buffer' }).notNull(),
})

export const meetingSessions = sqliteTable('meeting_sessions', {
  id: text('id').primaryKey(),
  title: text('title'),
  status: text('status', { enum: ['recording', 'processing', 'completed', 'error'] })
    .notNull()
    .default('recording'),
  startedAt: integer('started_at').notNull(),
  endedAt: integer('ended_at'),
  durationMs: integer('duration_ms'),
  rawTranscript: text('raw_transcript'),
  editedTranscript: text('edited_transcript'),
  minutesMarkdown: text('minutes_markdown'),
  minutesJson: text('minutes_json'),
  sttModel: text('stt_model'),
  llmModel: text('llm_model'),
  sttLatencyMs: integer('stt_latency_ms'),
  llmLatencyMs: integer('llm_latency_ms'),
  errorMessage: text('error_message'),
  /** Never leaves this device. */
  gaps: text('gaps', { mode: 'json' }).$type<RecordingGaps>(),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

export const meetingMemos = sqliteTable('meeting_memos', {
  id: text('id').primaryKey(),
  sessionId: text('session_id').notNull(),
  content: text('content').notNull(),
  /** Position in the recording. */
  timestampMs: integer('timestamp_ms').notNull(),
  /** Sync keeps the higher revision. */
  revision: integer('revision').notNull().default(1),
  createdAt: integer('created_at').notNull(),
  /** Absent until the first edit. */
  updatedAt: integer('updated_at'),
})

export const meetingDocuments = sqliteTable('meeting_documents', {
  id: text('id').primaryKey(),
  sessionId: text('session_id').notNull(),
  templateType: text('template_type', { enum: ['minutes', 'report', 'idea-note', 'custom', 'mindmap'] }).notNull(),
  title: text('title').notNull(),
  content: text('content').notNull().default(''),
  promptUsed: text('prompt_used'),
  llmModel: text('llm_model'),
  llmLatencyMs: integer('llm_latency_ms'),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** Observed input by local hour and application. */
export const inputActivity = sqliteTable('input_activity', {
  id: text('id').primaryKey(),
  date: text('date').notNull(),
  hour: integer('hour').notNull(),
  appName: text('app_name').notNull().default(''),
  keystrokes: integer('keystrokes').notNull().default(0),
  shortcuts: integer('shortcuts').notNull().default(0),
  backspaces: integer('backspaces').notNull().default(0),
  clicks: integer('clicks').notNull().default(0),
  doubleClicks: integer('double_clicks').notNull().default(0),
  scrollTicks: integer('scroll_ticks').notNull().default(0),
  mouseDistancePx: integer('mouse_distance_px').notNull().default(0),
  chars: integer('chars').notNull().default(0),
  words: integer('words').notNull().default(0),
  sentences: integer('sentences').notNull().default(0),
  activeMs: integer('active_ms').notNull().default(0),
  updatedAt: integer('updated_at').notNull(),
})

export const typingSamples = sqliteTable('typing_samples', {
  id: text('id').primaryKey(),
  text: text('text').notNull(),
  wordCount: integer('word_count').notNull().default(0),
  charCount: integer('char_count').notNull().default(0),
  appName: text('app_name'),
  windowTitle: text('window_title'),
  source: text('source', { enum: TEXT_SOURCES }).notNull().default('typed'),
  createdAt: integer('created_at').notNull(),
})

export const personalPhrases = sqliteTable('personal_phrases', {
  id: text('id').primaryKey(),
  phrase: text('phrase').notNull(),
  count: integer('count').notNull().default(1),
  source: text('source', { enum: TEXT_SOURCES }).notNull().default('typed'),
  lastUsedAt: integer('last_used_at'),
  createdAt: integer('created_at').notNull(),
  /** A JSON list of texts. */
  terms: text('terms'),
  appName: text('app_name'),
})

export const suggestions = sqliteTable('suggestions', {
  id: text('id').primaryKey(),
  appName: text('app_name'),
  prefixText: text('prefix_text').notNull().default(''),
  suggestionText: text('suggestion_text').notNull(),
  candidateCount: integer('candidate_count').notNull().default(1),
  model: text('model'),
  latencyMs: integer('latency_ms'),
  accepted: integer('accepted', { mode: 'boolean' }).notNull().default(false),
  createdAt: integer('created_at').notNull(),
})

export const phraseEdges = sqliteTable('phrase_edges', {
  id: text('id').primaryKey(),
  fromPhrase: text('from_phrase').notNull(),
  toPhrase: text('to_phrase').notNull(),
  kind: text('kind', { enum: ['follows', 'shares_terms'] })
    .notNull()
    .default('follows'),
  weight: integer('weight').notNull().default(1),
  updatedAt: integer('updated_at').notNull(),
})

/** Changes that wait for their upload, at most one a row. */
export const syncOutbox = sqliteTable(
  'sync_outbox',
  {
    entity: text('entity').notNull(),
    rowId: text('row_id').notNull(),
    op: text('op', { enum: ['upsert', 'delete'] }).notNull(),
    /** Names of those that were changed, or "*" for all. */
    fields: text('fields').notNull().default('*'),
    version: integer('version').notNull().default(1),
    queuedAt: integer('queued_at').notNull(),
    attempts: integer('attempts').notNull().default(0),
    nextAttemptAt: integer('next_attempt_at').notNull().default(0),
    lastError: text('last_error'),
  },
  (table) => [primaryKey({ columns: [table.entity, table.rowId] })],
)

export const syncState = sqliteTable('sync_state', {
  key: text('key').primaryKey(),
  value: text('value').notNull(),
  updatedAt: integer('updated_at').notNull(),
})
