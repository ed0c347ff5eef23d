import { existsSync } from 'node:fs'
import type BetterSqlite3 from 'better-sqlite3'
import { getLogger } from '../system/logger.ts'
import {
  announceStale,
  getCurrentUserId,
  getDatabase,
  getUserDbPath,
  isDatabaseOpen,
  LOCAL_USER_ID,
} from './database.ts'
import { columnsOf } from './schema.ts'

type Connection = BetterSqlite3.Database

export interface LocalModeImport {
  imported: number
  /** Copied rows by table. */
  tables: Record<string, number>
}

const log = getLogger('database')

/** What the user made, and nothing that belongs to this device. */
const IMPORTABLE_TABLES = [
  'history',
  'dictionary',
  'memo_tags',
  'meeting_sessions',
  'meeting_memos',
  'meeting_documents',
]

/** In an account's database: its one chance to take the local rows is over. */
const IMPORTED = 'localImport:v1'
/** In the local mode's database: the account that took its rows. */
export const CLAIMED_BY = 'claimedBy'

/**
 * Copies what was made before anyone signed in into the open account, once, and for the first account
 * of this machine only. The local rows stay.
 */
export function importLocalModeData(): LocalModeImport | undefined {
  const userId = getCurrentUserId()
  if (!isDatabaseOpen() || !userId || userId === LOCAL_USER_ID) return undefined
  const database = getDatabase()
  const connection = database.$client
  if (readState(connection, 'main', IMPORTED) !== undefined) return undefined
  const localPath = getUserDbPath(LOCAL_USER_ID)
  if (!existsSync(localPath)) {
    writeState(connection, 'main', IMPORTED, String(Date.now()))
    return undefined
  }

  connection.prepare('ATTACH DATABASE ? AS anon').run(localPath)
  try {
    const result = importAttached(connection, userId)
    if (result && result.imported > 0) announceStale(database)
    return result
  } finally {
    connection.exec('DETACH DATABASE anon')
  }
}

function importAttached(connection: Connection, userId: string): LocalModeImport | undefined {
  connection.exec(`CREATE TABLE IF NOT EXISTS anon.sync_state
    (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL)`)
  const claimant = readState(connection, 'anon', CLAIMED_BY)
  if (claimant !== undefined && claimant !== userId) {
    log.info(`Local-mode data already imported by another account; skipping for ${userId}`)
    writeState(connection, 'main', IMPORTED, String(Date.now()))
    return undefined
  }

  // Two files never commit as one. With the claim first, a process killed in between leaves rows that this
  // account fetches at its next sign-in; with the claim last, it would leave them to a second account too.
  writeState(connection, 'anon', CLAIMED_BY, userId)
  try {
    const result = connection.transaction(() => copyRows(connection))()
    log.info(`Imported ${result.imported} local-mode row(s) into ${userId}: ${JSON.stringify(result.tables)}`)
    return result
  } catch (thrown) {
    if (claimant === undefined) connection.prepare('DELETE FROM anon.sync_state WHERE key = ?').run(CLAIMED_BY)
    throw thrown
  }
}

function copyRows(connection: Connection): LocalModeImport {
  const tables: Record<string, number> = {}
  for (const table of IMPORTABLE_TABLES) {
    // By name: databases of different versions hold the same columns in different orders.
    const known = columnsOf(connection, table)
    const shared = columnsOf(connection, table, 'anon').filter((column) => known.includes(column))
    if (shared.length === 0) continue
    const columns = shared.map((column) => `"${column}"`).join(', ')
    const copy = `INSERT OR IGNORE INTO main.${table} (${columns}) SELECT ${columns} FROM anon.${table}`
    tables[table] = connection.prepare(copy).run().changes
  }
  writeState(connection, 'main', IMPORTED, String(Date.now()))
  return { imported: Object.values(tables).reduce((sum, count) => sum + count, 0), tables }
}

function readState(connection: Connection, schema: string, key: string): string | undefined {
  return connection
    .prepare<[string], { value: string }>(`SELECT value FROM ${schema}.sync_state WHERE key = ?`)
    .get(key)?.value
}

function writeState(connection: Connection, schema: string, key: string, value: string): void {
  connection
    .prepare(`INSERT OR REPLACE INTO ${schema}.sync_state (key, value, updated_at) VALUES (?, ?, ?)`)
    .run(key, value, Date.now())
}
