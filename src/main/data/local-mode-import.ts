import { existsSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import Connection from 'better-sqlite3'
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

type Database = Connection.Database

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

/** Rows are indexed as they are copied, which takes minutes for years of them: keys and pages must not wait. */
const STEP_MS = 10

/**
 * Copies what was made before anyone signed in into the open account, once, and for the first account
 * of this machine only. The local rows stay. A copy that is cut off goes on at the next sign-in.
 */
export async function importLocalModeData(): Promise<LocalModeImport | undefined> {
  const userId = getCurrentUserId()
  if (!isDatabaseOpen() || !userId || userId === LOCAL_USER_ID) return undefined
  const database = getDatabase()
  const account = database.$client
  if (readState(account, IMPORTED) !== undefined) return undefined
  const localPath = getUserDbPath(LOCAL_USER_ID)
  if (!existsSync(localPath)) {
    writeState(account, IMPORTED, String(Date.now()))
    return undefined
  }

  const local = new Connection(localPath)
  try {
    const result = await importFrom(local, account, userId)
    if (result && result.imported > 0) announceStale(database)
    return result
  } finally {
    local.close()
  }
}

async function importFrom(local: Database, account: Database, userId: string): Promise<LocalModeImport | undefined> {
  local.exec(`CREATE TABLE IF NOT EXISTS sync_state
    (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL)`)
  const claimant = readState(local, CLAIMED_BY)
  if (claimant !== undefined && claimant !== userId) {
    log.info(`Local-mode data already imported by another account; skipping for ${userId}`)
    writeState(account, IMPORTED, String(Date.now()))
    return undefined
  }

  // Two files never commit as one. With the claim first, a process killed in between leaves rows that this
  // account fetches at its next sign-in; with the claim last, it would leave them to a second account too.
  writeState(local, CLAIMED_BY, userId)
  const tables: Record<string, number> = {}
  const countAll = () => Object.values(tables).reduce((sum, count) => sum + count, 0)
  try {
    for (const table of IMPORTABLE_TABLES) await copyTable(local, account, table, tables)
    writeState(account, IMPORTED, String(Date.now()))
  } catch (thrown) {
    if (claimant === undefined && countAll() === 0) {
      local.prepare('DELETE FROM sync_state WHERE key = ?').run(CLAIMED_BY)
    }
    throw thrown
  }
  const result = { imported: countAll(), tables }
  log.info(`Imported ${result.imported} local-mode row(s) into ${userId}: ${JSON.stringify(result.tables)}`)
  return result
}

async function copyTable(
  local: Database,
  account: Database,
  table: string,
  copied: Record<string, number>,
): Promise<void> {
  // By name: databases of different versions hold the same columns in different orders.
  const known = columnsOf(account, table)
  const shared = columnsOf(local, table).filter((column) => known.includes(column))
  if (shared.length === 0) return
  const columns = shared.map((column) => `"${column}"`).join(', ')
  const insert = account.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${shared.map(() => '?').join(', ')})`,
  )
  const rows = local.prepare<[], unknown[]>(`SELECT ${columns} FROM ${table}`).raw().iterate()
  copied[table] = 0
  const copyForAMoment = account.transaction(() => {
    const until = performance.now() + STEP_MS
    let count = 0
    while (performance.now() < until) {
      const { done, value } = rows.next()
      if (done) return { count, done }
      count += insert.run(value).changes
    }
    return { count, done: false }
  })
  try {
    for (let done = false; !done; ) {
      const step = copyForAMoment()
      copied[table] += step.count
      done = step.done
      if (!done) await setImmediate()
    }
  } finally {
    rows.return?.()
  }
}

function readState(connection: Database, key: string): string | undefined {
  return connection.prepare<[string], { value: string }>('SELECT value FROM sync_state WHERE key = ?').get(key)?.value
}

function writeState(connection: Database, key: string, value: string): void {
  connection
    .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
    .run(key, value, Date.now())
}
