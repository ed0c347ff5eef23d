import { sql } from 'drizzle-orm'
import { blob, index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { DICTIONARY_CATEGORIES } from '../../shared/dictionary/types.ts'
import { KNOWLEDGE_FILE_TYPES } from '../../shared/knowledge/knowledge-state.ts'
import type { RecordingGaps } from '../../shared/meetings/recording-gaps.ts'
import { HISTORY_MODES, HISTORY_STATUSES } from '../../shared/records/types.ts'

/**
 * The tables as the services read and write them. They create nothing: what a database file holds is
 * decided by table-scripts.ts and the migrations in schema.ts.
 */

const TEXT_SOURCES = ['typed', 'zared', 'suggestion', 'clipboard'] as const

export const history = sqliteTable(
  'history',
  {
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
  },
  (table) => [
    index('idx_history_created_at').on(table.createdAt),
    index('idx_history_status').on(table.status),
    index('idx_history_detected_language').on(table.detectedLanguage),
    index('idx_history_focused_app_name').on(table.focusedAppName),
    index('idx_history_mode').on(table.mode),
    index('idx_history_totals').on(table.status, table.createdAt, table.duration, table.wordCount),
  ],
)

export const dictionary = sqliteTable(
  'dictionary',
  {
    id: text('id').primaryKey(),
    word: text('word').notNull(),
    pronunciation: text('pronunciation'),
    category: text('category', { enum: DICTIONARY_CATEGORIES }).notNull().default('user'),
    usageCount: integer('usage_count').notNull().default(0),
    lastUsedAt: integer('last_used_at'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_dictionary_word_category').on(table.word, table.category),
    index('idx_dictionary_created_at').on(table.createdAt),
    index('idx_dictionary_usage_count').on(table.usageCount),
  ],
)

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

export const memoTags = sqliteTable(
  'memo_tags',
  {
    id: text('id').primaryKey(),
    historyId: text('history_id').notNull(),
    tag: text('tag').notNull(),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_memo_tags_unique').on(table.historyId, table.tag),
    index('idx_memo_tags_history_id').on(table.historyId),
    index('idx_memo_tags_tag').on(table.tag),
  ],
)

export const ragDocuments = sqliteTable(
  'rag_documents',
  {
    id: text('id').primaryKey(),
    fileName: text('file_name').notNull(),
    filePath: text('file_path').notNull(),
    fileType: text('file_type', { enum: KNOWLEDGE_FILE_TYPES }).notNull(),
    chunkCount: integer('chunk_count').notNull().default(0),
    indexed: integer('indexed', { mode: 'boolean' }).notNull().default(false),
    indexedAt: integer('indexed_at'),
    addedAt: integer('added_at').notNull(),
  },
  (table) => [index('idx_rag_documents_added_at').on(table.addedAt)],
)

export const ragChunks = sqliteTable(
  'rag_chunks',
  {
    id: text('id').primaryKey(),
    documentId: text('document_id').notNull(),
    content: text('content').notNull(),
    /** A vector of early versions as a JSON list of numbers, else empty. */
    embedding: text('embedding').notNull(),
    /** The same as 32-bit little-endian floats. */
    embeddingBlob: blob('embedding_blob', { mode: 'buffer' }),
    chunkIndex: integer('chunk_index').notNull(),
  },
  (table) => [
    index('idx_rag_chunks_document_id').on(table.documentId),
    index('idx_rag_chunks_early_vectors')
      .on(table.documentId)
      .where(sql`octet_length(embedding) > 0 OR embedding_blob IS NOT NULL`),
  ],
)

/** What passages are found by, apart from their texts: a question reads all of it. `rag_words` has the same ids. */
export const ragVectors = sqliteTable(
  'rag_vectors',
  {
    id: integer('id').primaryKey(),
    chunkId: text('chunk_id').notNull(),
    documentId: text('document_id').notNull(),
    /** The model that made the vector: those of two can't be compared. */
    model: text('model').notNull(),
    /** Its direction in bytes from -127 to 127. */
    vector: blob('vector', { mode: 'buffer' }).notNull(),
  },
  (table) => [
    uniqueIndex('idx_rag_vectors_chunk_id').on(table.chunkId),
    index('idx_rag_vectors_document_id').on(table.documentId),
  ],
)

export const meetingSessions = sqliteTable(
  'meeting_sessions',
  {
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
  },
  (table) => [
    index('idx_meeting_sessions_created_at').on(table.createdAt),
    index('idx_meeting_sessions_started_at').on(table.startedAt),
    index('idx_meeting_sessions_status').on(table.status),
  ],
)

export const meetingMemos = sqliteTable(
  'meeting_memos',
  {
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
  },
  (table) => [
    index('idx_meeting_memos_session_id').on(table.sessionId),
    index('idx_meeting_memos_timestamp').on(table.timestampMs),
    index('idx_meeting_memos_created_at').on(table.createdAt),
  ],
)

export const meetingDocuments = sqliteTable(
  'meeting_documents',
  {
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
  },
  (table) => [index('idx_meeting_documents_session_id').on(table.sessionId)],
)

/** Observed input by local hour and application. */
export const inputActivity = sqliteTable(
  'input_activity',
  {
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
  },
  (table) => [
    uniqueIndex('idx_input_activity_bucket').on(table.date, table.hour, table.appName),
    index('idx_input_activity_date').on(table.date),
  ],
)

export const typingSamples = sqliteTable(
  'typing_samples',
  {
    id: text('id').primaryKey(),
    text: text('text').notNull(),
    wordCount: integer('word_count').notNull().default(0),
    charCount: integer('char_count').notNull().default(0),
    appName: text('app_name'),
    windowTitle: text('window_title'),
    source: text('source', { enum: TEXT_SOURCES }).notNull().default('typed'),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    index('idx_typing_samples_created_at').on(table.createdAt),
    index('idx_typing_samples_source').on(table.source),
  ],
)

export const personalPhrases = sqliteTable(
  'personal_phrases',
  {
    id: text('id').primaryKey(),
    phrase: text('phrase').notNull(),
    count: integer('count').notNull().default(1),
    source: text('source', { enum: TEXT_SOURCES }).notNull().default('typed'),
    lastUsedAt: integer('last_used_at'),
    createdAt: integer('created_at').notNull(),
    /** A JSON list of texts. */
    terms: text('terms'),
    appName: text('app_name'),
  },
  (table) => [
    uniqueIndex('idx_personal_phrases_phrase').on(table.phrase),
    index('idx_personal_phrases_count').on(table.count),
    index('idx_personal_phrases_last_used').on(table.lastUsedAt),
    index('idx_personal_phrases_use').on(table.count, table.lastUsedAt, table.phrase),
  ],
)

export const suggestions = sqliteTable(
  'suggestions',
  {
    id: text('id').primaryKey(),
    appName: text('app_name'),
    prefixText: text('prefix_text').notNull().default(''),
    suggestionText: text('suggestion_text').notNull(),
    candidateCount: integer('candidate_count').notNull().default(1),
    model: text('model'),
    latencyMs: integer('latency_ms'),
    accepted: integer('accepted', { mode: 'boolean' }).notNull().default(false),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    index('idx_suggestions_created_at').on(table.createdAt),
    index('idx_suggestions_accepted').on(table.accepted),
  ],
)

export const phraseEdges = sqliteTable(
  'phrase_edges',
  {
    id: text('id').primaryKey(),
    fromPhrase: text('from_phrase').notNull(),
    toPhrase: text('to_phrase').notNull(),
    kind: text('kind', { enum: ['follows', 'shares_terms'] })
      .notNull()
      .default('follows'),
    weight: integer('weight').notNull().default(1),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_phrase_edges_unique').on(table.fromPhrase, table.toPhrase, table.kind),
    index('idx_phrase_edges_from').on(table.fromPhrase),
    index('idx_phrase_edges_to').on(table.toPhrase),
    index('idx_phrase_edges_weight').on(table.weight),
  ],
)

/** Changes that wait for their upload, at most one a row. */
export const syncOutbox = sqliteTable(
  'sync_outbox',
  {
    entity: text('entity').notNull(),
    rowId: text('row_id').notNull(),
    op: text('op', { enum: ['upsert', 'delete'] }).notNull(),
    version: integer('version').notNull().default(1),
    queuedAt: integer('queued_at').notNull(),
    attempts: integer('attempts').notNull().default(0),
    nextAttemptAt: integer('next_attempt_at').notNull().default(0),
    lastError: text('last_error'),
  },
  (table) => [
    primaryKey({ columns: [table.entity, table.rowId] }),
    index('idx_sync_outbox_due').on(table.nextAttemptAt),
  ],
)

export const syncState = sqliteTable('sync_state', {
  key: text('key').primaryKey(),
  value: text('value').notNull(),
  updatedAt: integer('updated_at').notNull(),
})
