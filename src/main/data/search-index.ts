import { setImmediate as immediately } from 'node:timers/promises'
import type BetterSqlite3 from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { searchWords } from '../../shared/knowledge/search-words.ts'
import { getLogger } from '../system/logger.ts'

type Connection = BetterSqlite3.Database

const log = getLogger('database')

const BACKFILL_FLAG = 'fts5Backfill:v1'
/** Of text that is indexed at once: some hundredths of a second. */
const PIECE_BYTES = 300_000

/** What each search table holds of its base table: these columns, joined by line feeds. */
const SEARCHED_COLUMNS = {
  history: ['title', 'original_text', 'polished_text', 'summary_text'],
  meeting_sessions: ['title', 'edited_transcript', 'raw_transcript'],
  meeting_memos: ['content'],
}

type SearchedTable = keyof typeof SEARCHED_COLUMNS

/** What the passages of the user's documents are found by. It follows their vectors, and has the same ids. */
const PASSAGE_WORDS = `
CREATE VIRTUAL TABLE rag_words USING fts5(words, tokenize = 'porter unicode61');
${deletingSecurely('rag_words')}
INSERT INTO rag_words (rowid, words)
  SELECT rag_vectors.id, search_words(content) FROM rag_vectors JOIN rag_chunks ON rag_chunks.id = chunk_id;`

/**
 * Sets up the trigram search tables, which triggers keep in step with their base tables. Search works
 * without them, only slower, so a failure here never stops a database from opening.
 */
export function applySearchIndexSchema(connection: Connection): void {
  addSearchWords(connection)
  try {
    createSearchTables(connection)
    if (!isFilled(connection)) connection.transaction(() => backfill(connection)).immediate()
  } catch (thrown) {
    log.warn(`FTS5 search index setup failed, and the index is made anew: ${causeOf(thrown)}`)
    try {
      rebuildSearchIndex(connection)
    } catch (failure) {
      log.warn(`FTS5 search index setup skipped: ${causeOf(failure)}`)
    }
  }
}

/**
 * Does the same in pieces, between which the window can be used: years of records from before there were search
 * tables take a minute. Whoever ends the program meanwhile loses nothing, the next start begins anew.
 */
export async function fillSearchTables(connection: Connection): Promise<void> {
  addSearchWords(connection)
  createSearchTables(connection)
  connection.exec('BEGIN IMMEDIATE')
  for (const _ of backfillPieces(connection)) await immediately()
  connection.exec('COMMIT')
}

export function isFilled(connection: Connection): boolean {
  return connection.prepare('SELECT 1 FROM sync_state WHERE key = ?').get(BACKFILL_FLAG) !== undefined
}

function addSearchWords(connection: Connection): void {
  connection.function('search_words', { deterministic: true }, (text) => searchWords(String(text)).join(' '))
}

function createSearchTables(connection: Connection): void {
  const script = Object.entries(SEARCHED_COLUMNS)
    .map(([table, columns]) => searchTableScript(table, columns))
    .join('')
  const hasPassageWords = connection.prepare("SELECT 1 FROM sqlite_master WHERE name = 'rag_words'").get()
  connection
    .transaction(() => connection.exec(script + (hasPassageWords ? deletingSecurely('rag_words') : PASSAGE_WORDS)))
    .immediate()
}

export function hasAllFtsTables(connection: Connection): boolean {
  try {
    const tables = Object.keys(SEARCHED_COLUMNS).map((table) => `${table}_fts`)
    const found = connection.prepare(
      'SELECT count(*) FROM sqlite_master WHERE name IN (SELECT value FROM json_each(?))',
    )
    return found.pluck().get(JSON.stringify(tables)) === tables.length
  } catch {
    return false
  }
}

/** Makes all search tables anew from their base tables. */
export function rebuildSearchIndex(connection: Connection): void {
  connection.transaction(() => {
    for (const [table, columns] of Object.entries(SEARCHED_COLUMNS)) {
      dropSearchTable(connection, table)
      connection.exec(searchTableScript(table, columns))
    }
    backfill(connection)
    dropIndex(connection, 'rag_words')
    connection.exec(PASSAGE_WORDS)
  })()
}

/**
 * Deletes every row of a table and answers their number. Its search table is made anew instead of being
 * emptied entry by entry, which takes a minute where this takes a moment. Run it in a transaction.
 */
export function clearSearchedTable(connection: Connection, table: SearchedTable): number {
  const remove = () => connection.prepare(`DELETE FROM ${table}`).run().changes
  if (!connection.prepare('SELECT 1 FROM sqlite_master WHERE name = ?').get(`${table}_fts`)) return remove()
  dropSearchTable(connection, table)
  const removed = remove()
  connection.exec(searchTableScript(table, SEARCHED_COLUMNS[table]))
  return removed
}

/**
 * Runs changes that the search table is to hear of only with the next change of the same rows: indexing
 * hours of text takes a moment that nobody can spare every few seconds.
 */
export function withoutIndexing(connection: Connection, table: SearchedTable, change: () => void): void {
  connection.transaction(() => {
    const name = `trg_${table}_fts_au`
    const trigger = connection
      .prepare<[string], string>('SELECT sql FROM sqlite_master WHERE name = ?')
      .pluck()
      .get(name)
    if (trigger) connection.exec(`DROP TRIGGER ${name}`)
    change()
    if (trigger) connection.exec(trigger)
  })()
}

function dropSearchTable(connection: Connection, table: string): void {
  for (const suffix of ['ai', 'ad', 'au']) connection.exec(`DROP TRIGGER IF EXISTS trg_${table}_fts_${suffix}`)
  dropIndex(connection, `${table}_fts`)
}

function dropIndex(connection: Connection, name: string): void {
  try {
    connection.exec(`DROP TABLE IF EXISTS ${name}`)
  } catch {
    // One that has lost its own settings can't even be dropped, but its parts can.
    connection.unsafeMode(true)
    connection.pragma('writable_schema = ON')
    connection.prepare('DELETE FROM sqlite_master WHERE name = ?').run(name)
    connection.pragma('writable_schema = RESET')
    for (const part of ['data', 'idx', 'content', 'docsize', 'config']) {
      connection.exec(`DROP TABLE IF EXISTS ${name}_${part}`)
    }
    connection.unsafeMode(false)
  }
}

function deletingSecurely(index: string): string {
  return `INSERT INTO ${index} (${index}, rank) SELECT 'secure-delete', 1
  WHERE NOT EXISTS (SELECT 1 FROM ${index}_config WHERE k = 'secure-delete' AND v = 1);`
}

/**
 * An entry takes its base row's own number wherever that is free, because `row_id` has no index: finding
 * an entry by it reads the whole search table, which would make each edit as slow as the history is long.
 */
function searchTableScript(table: string, columns: string[]): string {
  const fts = `${table}_fts`
  const remove = `DELETE FROM ${fts} WHERE rowid IN (
    SELECT ${fts}.rowid
    FROM (SELECT old.id AS id WHERE (SELECT row_id FROM ${fts} WHERE rowid = old.rowid) IS NOT old.id) AS elsewhere
    CROSS JOIN ${fts} ON ${fts}.row_id = elsewhere.id
    UNION ALL
    SELECT old.rowid WHERE (SELECT row_id FROM ${fts} WHERE rowid = old.rowid) = old.id
  );`
  const add = `INSERT INTO ${fts} (rowid, row_id, search_text)
  SELECT iif(EXISTS (SELECT 1 FROM ${fts} WHERE rowid = new.rowid), NULL, new.rowid), new.id, ${searchText(columns, 'new.')};`
  return `
CREATE VIRTUAL TABLE IF NOT EXISTS ${fts} USING fts5(row_id UNINDEXED, search_text, tokenize = 'trigram');
${deletingSecurely(fts)}
CREATE TRIGGER IF NOT EXISTS trg_${fts}_ai AFTER INSERT ON ${table} BEGIN
  ${add}
END;
CREATE TRIGGER IF NOT EXISTS trg_${fts}_ad AFTER DELETE ON ${table} BEGIN
  ${remove}
END;
CREATE TRIGGER IF NOT EXISTS trg_${fts}_au AFTER UPDATE OF ${columns.join(', ')} ON ${table} BEGIN
  ${remove}
  ${add}
END;`
}

function searchText(columns: string[], row = ''): string {
  return columns.map((column) => `coalesce(${row}${column}, '')`).join(' || char(10) || ')
}

function backfill(connection: Connection): void {
  for (const _ of backfillPieces(connection));
}

function* backfillPieces(connection: Connection): Generator<void> {
  for (const [table, columns] of Object.entries(SEARCHED_COLUMNS)) {
    connection.exec(`DELETE FROM ${table}_fts`)
    const bytes = columns.map((column) => `coalesce(octet_length(${column}), 0)`).join(' + ')
    const pieces = connection
      .prepare<[], { first: number; last: number }>(`SELECT min(rowid) AS first, max(rowid) AS last
  FROM (SELECT rowid, sum(${bytes}) OVER (ORDER BY rowid) / ${PIECE_BYTES} AS piece FROM ${table}) GROUP BY piece`)
      .all()
    const fill = connection.prepare(`INSERT INTO ${table}_fts (rowid, row_id, search_text)
  SELECT rowid, id, ${searchText(columns)} FROM ${table} WHERE rowid BETWEEN ? AND ?`)
    for (const { first, last } of pieces) {
      fill.run(first, last)
      yield
    }
  }
  const now = Date.now()
  connection
    .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
    .run(BACKFILL_FLAG, String(now), now)
}
