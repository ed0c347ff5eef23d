import { existsSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import Connection from 'better-sqlite3'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { memoTagKey } from '../../shared/records/memo-tag.ts'
import { getLogger } from '../system/logger.ts'
import {
  announceStale,
  getCurrentUserId,
  getDatabase,
  getUserDbPath,
  isDatabaseOpen,
  LOCAL_USER_ID,
} from './database.ts'
import { LocalRowOwners } from './local-row-owners.ts'
import { columnsOf } from './schema.ts'
import { syncQueue } from './sync-queue.ts'

type Database = Connection.Database
type Row = Record<string, unknown> & { id: string }

interface LocalModeImport {
  imported: number
  /** Copied rows by table. */
  tables: Record<string, number>
  /** The account may know these rows in a newer form. Later ones are new to it, and queued for the server. */
  isFirst: boolean
}

interface ImportableTable {
  /** What each copied row is to the account's other devices. */
  changes(row: Row): (readonly [SyncEntity, string])[]
  /** The row is of no use without the one that this column names. */
  parent?: { column: string; table: string }
}

const log = getLogger('database')

const ofMeeting = { column: 'session_id', table: 'meeting_sessions' }

/** What the user made, and nothing that belongs to this device. Parents come before what belongs to them. */
const IMPORTABLE_TABLES: Record<string, ImportableTable> = {
  history: {
    changes: ({ id, audio_local_path: path }) => [
      ['history', id] as const,
      ...(path ? [['history_audio', id] as const] : []),
    ],
  },
  dictionary: { changes: ({ id }) => [['dictionary', id]] },
  memo_tags: {
    changes: ({ history_id: entry, tag }) => [['memo_tags', memoTagKey(String(entry), String(tag))]],
    parent: { column: 'history_id', table: 'history' },
  },
  meeting_sessions: {
    changes: ({ id }) => [
      ['meetings', id],
      ['meeting_audio', id],
    ],
  },
  meeting_memos: { changes: ({ id }) => [['meeting_memos', id]], parent: ofMeeting },
  meeting_documents: { changes: ({ id }) => [['meeting_documents', id]], parent: ofMeeting },
}

/** In an account's database: it has all rows that the local mode had for it at first. */
const IMPORTED = 'localImport:v1'

/** Rows are indexed as they are copied, which takes minutes for years of them: keys and pages must not wait. */
const STEP_MS = 10

/**
 * Copies what was made before anyone signed in into the open account if it is the first of this machine, and what
 * its user made since, whenever the account was signed out, whoever ended the session. The local rows stay. A copy
 * that is cut off goes on at the next sign-in.
 */
export async function importLocalModeData(): Promise<LocalModeImport | undefined> {
  const userId = getCurrentUserId()
  if (!isDatabaseOpen() || !userId || userId === LOCAL_USER_ID) return undefined
  const database = getDatabase()
  const account = database.$client
  const localPath = getUserDbPath(LOCAL_USER_ID)
  if (!existsSync(localPath)) {
    noteImport(account)
    return undefined
  }

  const local = new Connection(localPath)
  try {
    const result = await importFrom(local, account, userId)
    if (result) announceStale(database)
    return result
  } finally {
    local.close()
  }
}

async function importFrom(local: Database, account: Database, userId: string): Promise<LocalModeImport | undefined> {
  const owners = new LocalRowOwners(local)
  const tables = Object.keys(IMPORTABLE_TABLES).filter((table) => columnsOf(local, table).length > 0)
  // Two files never commit as one. With the owners first, a process killed in between leaves rows that this
  // account fetches at its next sign-in; with the owners last, it would leave them to a second account too.
  const isFirst = owners.enter(userId, tables)
  const hasAll = account.prepare('SELECT 1 FROM sync_state WHERE key = ?').get(IMPORTED) !== undefined
  const copied: Record<string, number> = {}
  const countAll = () => Object.values(copied).reduce((sum, count) => sum + count, 0)
  try {
    for (const table of tables) {
      await copyTable({ local, account, userId, hasAll }, table, copied)
      owners.markCopied(userId, table)
    }
    if (!hasAll) noteImport(account)
  } catch (thrown) {
    if (isFirst && countAll() === 0) owners.leave()
    throw thrown
  }
  if (countAll() === 0) return undefined
  log.info(`Imported ${countAll()} local-mode row(s) into ${userId}: ${JSON.stringify(copied)}`)
  return { imported: countAll(), tables: copied, isFirst: !hasAll }
}

interface Copying {
  local: Database
  account: Database
  userId: string
  /** Or a new database of an account whose rows were copied into an earlier one. */
  hasAll: boolean
}

async function copyTable(
  { local, account, userId, hasAll }: Copying,
  table: string,
  copied: Record<string, number>,
): Promise<void> {
  // By name: databases of different versions hold the same columns in different orders.
  const known = columnsOf(account, table)
  const columns = columnsOf(local, table).filter((column) => known.includes(column))
  const { changes, parent } = IMPORTABLE_TABLES[table] as ImportableTable
  const insert = account.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns.map((column) => `"${column}"`).join(', ')})
      SELECT ${columns.map((column) => `@${column}`).join(', ')}
      ${parent ? `WHERE EXISTS (SELECT 1 FROM ${parent.table} WHERE id = @${parent.column})` : ''}`,
  )
  // The newest first, which are looked for at once.
  const ids = local
    .prepare<[string, string, number], string>(
      `SELECT id FROM local_row_owners JOIN ${table} ON id = row_id
        WHERE table_name = ? AND user_id = ? AND is_copied <= ? ORDER BY created_at DESC`,
    )
    .pluck()
    .all(table, userId, Number(!hasAll))
    .values()
  const read = local.prepare<[string], Row>(`SELECT * FROM ${table} WHERE id = ?`)
  copied[table] = 0
  const copyForAMoment = account.transaction(() => {
    const until = performance.now() + STEP_MS
    let count = 0
    while (performance.now() < until) {
      const { done, value: id } = ids.next()
      if (done) return { count, done }
      const row = read.get(id)
      if (!row || insert.run(row).changes === 0) continue
      count++
      if (hasAll) for (const change of changes(row)) syncQueue.pushOne(...change, [])
    }
    return { count, done: false }
  })
  for (let done = false; !done; ) {
    const step = copyForAMoment()
    copied[table] += step.count
    done = step.done
    if (!done) await setImmediate()
  }
}

function noteImport(account: Database): void {
  const now = Date.now()
  account
    .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
    .run(IMPORTED, String(now), now)
}
