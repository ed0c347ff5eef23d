import type BetterSqlite3 from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { searchWords } from '../../shared/knowledge/search-words.ts'
import { getLogger } from '../system/logger.ts'

type Connection = BetterSqlite3.Database

const log = getLogger('database')

const BACKFILL_FLAG = 'fts5Backfill:v3'

/** What each search table holds of its base table: these columns, joined by line feeds. */
const SEARCHED_COLUMNS = {
  history: ['title', 'original_text', 'polished_text', 'summary_text'],
  meeting_sessions: ['title', 'edited_transcript', 'raw_transcript'],
  meeting_memos: ['content'],
}

export type SearchedTable = keyof typeof SEARCHED_COLUMNS
const SEARCHED_TABLES = Object.keys(SEARCHED_COLUMNS) as SearchedTable[]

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
  connection.function('search_words', { deterministic: true }, (text) => searchWords(String(text)).join(' '))
  try {
    if (!isInStep(connection)) rebuildSearchIndex(connection)
  } catch (thrown) {
    log.warn(`FTS5 search index setup skipped: ${causeOf(thrown)}`)
  }
}

function isInStep(connection: Connection): boolean {
  try {
    connection.exec('SELECT rowid FROM rag_words LIMIT 1')
    const isFilled = connection.prepare('SELECT 1 FROM sync_state WHERE key = ?').get(BACKFILL_FLAG) !== undefined
    return isFilled && hasAllFtsTables(connection)
  } catch {
    return false
  }
}

export function hasAllFtsTables(connection: Connection): boolean {
  try {
    const tables = SEARCHED_TABLES.map((table) => `${table}_fts`)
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
  const rebuild = connection.transaction(() => {
    for (const table of SEARCHED_TABLES) {
      dropSearchTable(connection, table)
      connection.exec(searchTableScript(table))
      connection.exec(
        `INSERT INTO ${table}_fts (rowid, row_id, search_text) SELECT rowid, id, ${indexedText(table)} FROM ${table}`,
      )
    }
    connection.exec(`DROP TABLE IF EXISTS rag_words; ${PASSAGE_WORDS}`)
    const now = Date.now()
    connection
      .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
      .run(BACKFILL_FLAG, String(now), now)
  })
  rebuild.immediate()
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
  connection.exec(searchTableScript(table))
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
  connection.exec(`DROP TABLE IF EXISTS ${table}_fts`)
}

function deletingSecurely(index: string): string {
  return `INSERT INTO ${index} (${index}, rank) VALUES ('secure-delete', 1);`
}

/** An entry has its base row's own number: `row_id` has no index. */
function searchTableScript(table: SearchedTable): string {
  const fts = `${table}_fts`
  const remove = `DELETE FROM ${fts} WHERE rowid = old.rowid;`
  const add = `INSERT INTO ${fts} (rowid, row_id, search_text) VALUES (new.rowid, new.id, ${indexedText(table, 'new.')});`
  return `
CREATE VIRTUAL TABLE ${fts} USING fts5(row_id UNINDEXED, search_text, tokenize = 'trigram remove_diacritics 1');
${deletingSecurely(fts)}
CREATE TRIGGER trg_${fts}_ai AFTER INSERT ON ${table} BEGIN ${add} END;
CREATE TRIGGER trg_${fts}_ad AFTER DELETE ON ${table} BEGIN ${remove} END;
CREATE TRIGGER trg_${fts}_au AFTER UPDATE OF ${SEARCHED_COLUMNS[table].join(', ')} ON ${table} BEGIN ${remove} ${add} END;`
}

/** The tokenizer takes these for letters of their own, unlike who types "duong" or "елка". */
function indexedText(table: SearchedTable, row?: string): string {
  return `replace(replace(replace(replace(${searchedText(table, row)}, 'Đ', 'D'), 'đ', 'd'), 'Ё', 'Е'), 'ё', 'е')`
}

export function searchedText(table: SearchedTable, row = ''): string {
  return SEARCHED_COLUMNS[table].map((column) => `coalesce(${row}${column}, '')`).join(' || char(10) || ')
}
