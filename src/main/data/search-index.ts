import type BetterSqlite3 from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

type Connection = BetterSqlite3.Database

const log = getLogger('database')

const BACKFILL_FLAG = 'fts5Backfill:v1'

/** What each search table holds of its base table: these columns, joined by line feeds. */
const SEARCHED_COLUMNS = {
  history: ['title', 'original_text', 'polished_text', 'summary_text'],
  meeting_sessions: ['title', 'edited_transcript', 'raw_transcript'],
  meeting_memos: ['content'],
}

export const SEARCH_TABLES = Object.keys(SEARCHED_COLUMNS).map((table) => `${table}_fts`)

/**
 * Sets up the trigram search tables, which triggers keep in step with their base tables. Search works
 * without them, only slower, so a failure here never stops a database from opening.
 */
export function applySearchIndexSchema(connection: Connection): void {
  try {
    const script = Object.entries(SEARCHED_COLUMNS)
      .map(([table, columns]) => searchTableScript(table, columns))
      .join('')
    connection.transaction(() => connection.exec(script))()
    const flag = connection.prepare('SELECT 1 FROM sync_state WHERE key = ?').get(BACKFILL_FLAG)
    if (!flag) connection.transaction(() => backfill(connection))()
  } catch (thrown) {
    log.warn(`FTS5 search index setup skipped: ${causeOf(thrown)}`)
  }
}

function searchTableScript(table: string, columns: string[]): string {
  const remove = `DELETE FROM ${table}_fts WHERE row_id = old.id;`
  const add = `INSERT INTO ${table}_fts (row_id, search_text) VALUES (new.id, ${searchText(columns, 'new.')});`
  return `
CREATE VIRTUAL TABLE IF NOT EXISTS ${table}_fts USING fts5(row_id UNINDEXED, search_text, tokenize = 'trigram');
CREATE TRIGGER IF NOT EXISTS trg_${table}_fts_ai AFTER INSERT ON ${table} BEGIN ${add} END;
CREATE TRIGGER IF NOT EXISTS trg_${table}_fts_ad AFTER DELETE ON ${table} BEGIN ${remove} END;
CREATE TRIGGER IF NOT EXISTS trg_${table}_fts_au AFTER UPDATE OF ${columns.join(', ')} ON ${table} BEGIN
  ${remove}
  ${add}
END;`
}

function searchText(columns: string[], row = ''): string {
  return columns.map((column) => `coalesce(${row}${column}, '')`).join(' || char(10) || ')
}

function backfill(connection: Connection): void {
  for (const [table, columns] of Object.entries(SEARCHED_COLUMNS)) {
    connection.exec(`DELETE FROM ${table}_fts;
INSERT INTO ${table}_fts (row_id, search_text) SELECT id, ${searchText(columns)} FROM ${table};`)
  }
  const now = Date.now()
  connection
    .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
    .run(BACKFILL_FLAG, String(now), now)
}
