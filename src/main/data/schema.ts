import type BetterSqlite3 from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { applySearchIndexSchema } from './search-index.ts'
import {
  KNOWLEDGE_TABLES,
  MEETING_DOCUMENT_TABLE,
  MEETING_TABLES,
  RECORD_TABLES,
  SYNC_TABLES,
  TYPING_TABLES,
} from './table-scripts.ts'

type Connection = BetterSqlite3.Database

const log = getLogger('database')

const CONNECTION_SETTINGS = [
  'journal_mode = WAL',
  'synchronous = NORMAL',
  'foreign_keys = ON',
  'busy_timeout = 5000',
  // What the user deletes is gone from the file as well.
  'secure_delete = ON',
  'temp_store = MEMORY',
  'cache_size = -16000',
  'mmap_size = 67108864',
  // A megabyte at a time: what is written meanwhile, hotkeys included, waits for the copying into the file.
  'wal_autocheckpoint = 250',
]

/**
 * Brings a database up to date at every open. It only ever adds: nothing of the user's is dropped, renamed or
 * rewritten, so an older version of the program can still open the file.
 */
export function applySchema(connection: Connection): void {
  for (const setting of CONNECTION_SETTINGS) connection.pragma(setting)
  applyScript(connection, RECORD_TABLES)
  applyScript(connection, KNOWLEDGE_TABLES)
  applyScript(connection, MEETING_TABLES)
  applyScript(connection, MEETING_DOCUMENT_TABLE)
  applyScript(connection, TYPING_TABLES)
  applyScript(connection, SYNC_TABLES)
  migrate(connection)
  applySearchIndexSchema(connection)
}

/**
 * In one transaction: a process killed halfway leaves all of a script or nothing. "Immediate", because only
 * that waits while another process has the file locked; one that begins with reading fails at once.
 */
function applyScript(connection: Connection, script: string): void {
  connection.transaction(() => connection.exec(script)).immediate()
}

function migrate(connection: Connection): void {
  attempt('personal_phrases graph migration failed', () => {
    addColumn(connection, 'personal_phrases', 'terms', 'TEXT')
    addColumn(connection, 'personal_phrases', 'app_name', 'TEXT')
  })
  attempt('edited_transcript migration check failed', () =>
    addColumn(connection, 'meeting_sessions', 'edited_transcript', 'TEXT'),
  )
  attempt('title migration check failed', () => addColumn(connection, 'history', 'title', 'TEXT'))
  attempt('summary_text migration check failed', () => addColumn(connection, 'history', 'summary_text', 'TEXT'))
  addColumnIfMissing(connection, 'history', 'is_favorite', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(connection, 'meeting_sessions', 'gaps', 'TEXT')
  addColumnIfMissing(connection, 'meeting_memos', 'updated_at', 'INTEGER')
  addColumnIfMissing(connection, 'meeting_memos', 'revision', 'INTEGER NOT NULL DEFAULT 1')
  addColumnIfMissing(connection, 'rag_chunks', 'embedding_blob', 'BLOB')
  addColumnIfMissing(connection, 'sync_outbox', 'fields', "TEXT NOT NULL DEFAULT '*'")
}

/** A column that can't be added is tried again at the next open; the database opens without it. */
function addColumnIfMissing(connection: Connection, table: string, column: string, definition: string): void {
  attempt(`${table}.${column} migration check failed`, () => addColumn(connection, table, column, definition))
}

export function columnsOf(connection: Connection, table: string): string[] {
  return connection
    .prepare<[string], { name: string }>('SELECT name FROM pragma_table_info(?) ORDER BY cid')
    .all(table)
    .map(({ name }) => name)
}

function addColumn(connection: Connection, table: string, column: string, definition: string): void {
  if (columnsOf(connection, table).includes(column)) return
  connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`)
  log.info(`Migrated: added ${column} column to ${table}`)
}

function attempt(failure: string, step: () => void): void {
  try {
    step()
  } catch (thrown) {
    log.warn(`${failure}: ${causeOf(thrown)}`)
  }
}
