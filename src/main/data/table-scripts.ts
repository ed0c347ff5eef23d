/**
 * The tables as they were first created, in the order in which they are applied at every open. A script
 * may gain a table but never changes one: a new column is a migration in schema.ts.
 */

export const RECORD_TABLES = `
CREATE TABLE IF NOT EXISTS history (
  id TEXT PRIMARY KEY,
  original_text TEXT NOT NULL,
  polished_text TEXT,
  focused_app TEXT,
  focused_app_name TEXT,
  focused_app_window_title TEXT,
  mode TEXT NOT NULL DEFAULT 'dictation',
  status TEXT NOT NULL DEFAULT 'completed',
  error_code TEXT,
  audio_local_path TEXT,
  duration REAL NOT NULL,
  detected_language TEXT,
  mic_device TEXT,
  word_count INTEGER NOT NULL DEFAULT 0,
  stt_model TEXT,
  llm_model TEXT,
  stt_latency_ms INTEGER,
  llm_latency_ms INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  app_version TEXT NOT NULL DEFAULT '1.0.0'
);
CREATE INDEX IF NOT EXISTS idx_history_created_at ON history (created_at DESC);
CREATE INDEX IF NOT EXISTS idx_history_status ON history (status);
CREATE INDEX IF NOT EXISTS idx_history_detected_language ON history (detected_language);
CREATE INDEX IF NOT EXISTS idx_history_focused_app_name ON history (focused_app_name);
CREATE INDEX IF NOT EXISTS idx_history_mode ON history (mode);
CREATE INDEX IF NOT EXISTS idx_history_totals ON history (status, created_at, duration, word_count);

CREATE TABLE IF NOT EXISTS dictionary (
  id TEXT PRIMARY KEY,
  word TEXT NOT NULL,
  pronunciation TEXT,
  category TEXT NOT NULL DEFAULT 'user',
  usage_count INTEGER NOT NULL DEFAULT 0,
  last_used_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_dictionary_word_category ON dictionary (word, category);
CREATE INDEX IF NOT EXISTS idx_dictionary_created_at ON dictionary (created_at);
CREATE INDEX IF NOT EXISTS idx_dictionary_usage_count ON dictionary (usage_count DESC);

CREATE TABLE IF NOT EXISTS stats (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  total_duration REAL NOT NULL DEFAULT 0,
  total_words INTEGER NOT NULL DEFAULT 0,
  session_count INTEGER NOT NULL DEFAULT 0,
  streak_days INTEGER NOT NULL DEFAULT 0,
  last_session_at INTEGER,
  last_updated INTEGER NOT NULL
);
INSERT OR IGNORE INTO stats (id, total_duration, total_words, session_count, streak_days, last_updated)
VALUES (1, 0, 0, 0, 0, CAST(unixepoch('subsec') * 1000 AS INTEGER));

CREATE TABLE IF NOT EXISTS memo_tags (
  id TEXT PRIMARY KEY,
  history_id TEXT NOT NULL,
  tag TEXT NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_memo_tags_unique ON memo_tags (history_id, tag);
CREATE INDEX IF NOT EXISTS idx_memo_tags_history_id ON memo_tags (history_id);
CREATE INDEX IF NOT EXISTS idx_memo_tags_tag ON memo_tags (tag);
`

export const KNOWLEDGE_TABLES = `
CREATE TABLE IF NOT EXISTS rag_documents (
  id TEXT PRIMARY KEY,
  file_name TEXT NOT NULL,
  file_path TEXT NOT NULL,
  file_type TEXT NOT NULL,
  chunk_count INTEGER NOT NULL DEFAULT 0,
  indexed INTEGER NOT NULL DEFAULT 0,
  indexed_at INTEGER,
  added_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_rag_documents_added_at ON rag_documents (added_at);

CREATE TABLE IF NOT EXISTS rag_chunks (
  id TEXT PRIMARY KEY,
  document_id TEXT NOT NULL,
  content TEXT NOT NULL,
  embedding TEXT NOT NULL,
  embedding_blob BLOB,
  chunk_index INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_rag_chunks_document_id ON rag_chunks (document_id);
CREATE INDEX IF NOT EXISTS idx_rag_chunks_early_vectors ON rag_chunks (document_id)
  WHERE octet_length(embedding) > 0 OR embedding_blob IS NOT NULL;

CREATE TABLE IF NOT EXISTS rag_vectors (
  id INTEGER PRIMARY KEY,
  chunk_id TEXT NOT NULL,
  document_id TEXT NOT NULL,
  model TEXT NOT NULL,
  vector BLOB NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_rag_vectors_chunk_id ON rag_vectors (chunk_id);
CREATE INDEX IF NOT EXISTS idx_rag_vectors_document_id ON rag_vectors (document_id);
`

export const MEETING_TABLES = `
CREATE TABLE IF NOT EXISTS meeting_sessions (
  id TEXT PRIMARY KEY,
  title TEXT,
  status TEXT NOT NULL DEFAULT 'recording',
  started_at INTEGER NOT NULL,
  ended_at INTEGER,
  duration_ms INTEGER,
  raw_transcript TEXT,
  minutes_markdown TEXT,
  minutes_json TEXT,
  stt_model TEXT,
  llm_model TEXT,
  stt_latency_ms INTEGER,
  llm_latency_ms INTEGER,
  error_message TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_meeting_sessions_created_at ON meeting_sessions (created_at DESC);
CREATE INDEX IF NOT EXISTS idx_meeting_sessions_started_at ON meeting_sessions (started_at DESC);
CREATE INDEX IF NOT EXISTS idx_meeting_sessions_status ON meeting_sessions (status);

CREATE TABLE IF NOT EXISTS meeting_memos (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  content TEXT NOT NULL,
  timestamp_ms INTEGER NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_meeting_memos_session_id ON meeting_memos (session_id);
CREATE INDEX IF NOT EXISTS idx_meeting_memos_timestamp ON meeting_memos (timestamp_ms);
CREATE INDEX IF NOT EXISTS idx_meeting_memos_created_at ON meeting_memos (created_at DESC);
`

export const MEETING_DOCUMENT_TABLE = `
CREATE TABLE IF NOT EXISTS meeting_documents (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  template_type TEXT NOT NULL,
  title TEXT NOT NULL,
  content TEXT NOT NULL DEFAULT '',
  prompt_used TEXT,
  llm_model TEXT,
  llm_latency_ms INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_meeting_documents_session_id ON meeting_documents (session_id);
`

export const TYPING_TABLES = `
CREATE TABLE IF NOT EXISTS input_activity (
  id TEXT PRIMARY KEY,
  date TEXT NOT NULL,
  hour INTEGER NOT NULL,
  app_name TEXT NOT NULL DEFAULT '',
  keystrokes INTEGER NOT NULL DEFAULT 0,
  shortcuts INTEGER NOT NULL DEFAULT 0,
  backspaces INTEGER NOT NULL DEFAULT 0,
  clicks INTEGER NOT NULL DEFAULT 0,
  double_clicks INTEGER NOT NULL DEFAULT 0,
  scroll_ticks INTEGER NOT NULL DEFAULT 0,
  mouse_distance_px INTEGER NOT NULL DEFAULT 0,
  chars INTEGER NOT NULL DEFAULT 0,
  words INTEGER NOT NULL DEFAULT 0,
  sentences INTEGER NOT NULL DEFAULT 0,
  active_ms INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_input_activity_bucket ON input_activity (date, hour, app_name);
CREATE INDEX IF NOT EXISTS idx_input_activity_date ON input_activity (date);

CREATE TABLE IF NOT EXISTS typing_samples (
  id TEXT PRIMARY KEY,
  text TEXT NOT NULL,
  word_count INTEGER NOT NULL DEFAULT 0,
  char_count INTEGER NOT NULL DEFAULT 0,
  app_name TEXT,
  window_title TEXT,
  source TEXT NOT NULL DEFAULT 'typed',
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_typing_samples_created_at ON typing_samples (created_at DESC);
CREATE INDEX IF NOT EXISTS idx_typing_samples_source ON typing_samples (source);

CREATE TABLE IF NOT EXISTS personal_phrases (
  id TEXT PRIMARY KEY,
  phrase TEXT NOT NULL,
  count INTEGER NOT NULL DEFAULT 1,
  source TEXT NOT NULL DEFAULT 'typed',
  last_used_at INTEGER,
  created_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_personal_phrases_phrase ON personal_phrases (phrase);
CREATE INDEX IF NOT EXISTS idx_personal_phrases_count ON personal_phrases (count DESC);

CREATE TABLE IF NOT EXISTS suggestions (
  id TEXT PRIMARY KEY,
  app_name TEXT,
  prefix_text TEXT NOT NULL DEFAULT '',
  suggestion_text TEXT NOT NULL,
  candidate_count INTEGER NOT NULL DEFAULT 1,
  model TEXT,
  latency_ms INTEGER,
  accepted INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_suggestions_created_at ON suggestions (created_at DESC);
CREATE INDEX IF NOT EXISTS idx_suggestions_accepted ON suggestions (accepted);

CREATE TABLE IF NOT EXISTS phrase_edges (
  id TEXT PRIMARY KEY,
  from_phrase TEXT NOT NULL,
  to_phrase TEXT NOT NULL,
  kind TEXT NOT NULL DEFAULT 'follows',
  weight INTEGER NOT NULL DEFAULT 1,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_phrase_edges_unique ON phrase_edges (from_phrase, to_phrase, kind);
CREATE INDEX IF NOT EXISTS idx_phrase_edges_from ON phrase_edges (from_phrase);
CREATE INDEX IF NOT EXISTS idx_phrase_edges_weight ON phrase_edges (weight DESC);
CREATE INDEX IF NOT EXISTS idx_phrase_edges_to ON phrase_edges (to_phrase);
CREATE INDEX IF NOT EXISTS idx_personal_phrases_last_used ON personal_phrases (last_used_at DESC);
CREATE INDEX IF NOT EXISTS idx_personal_phrases_use ON personal_phrases (count DESC, last_used_at DESC, phrase);
`

export const SYNC_TABLES = `
CREATE TABLE IF NOT EXISTS sync_outbox (
  entity TEXT NOT NULL,
  row_id TEXT NOT NULL,
  op TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  queued_at INTEGER NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  PRIMARY KEY (entity, row_id)
);
CREATE INDEX IF NOT EXISTS idx_sync_outbox_due ON sync_outbox (next_attempt_at);

CREATE TABLE IF NOT EXISTS sync_state (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL,
  updated_at INTEGER NOT NULL
);
`
