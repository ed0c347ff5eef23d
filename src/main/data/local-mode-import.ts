import { existsSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import Connection from 'better-sqlite3'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { memoTagKey } from '../../shared/records/memo-tag.ts'
import { getLogger } from '../system/logger.ts'
import { announceStale, getCurrentUserId, getDatabase, getUserDbPath, IS_NEW, LOCAL_USER_ID } from './database.ts'
import { awaitAllAgain, copyMarker, settleOwners, waitingRows } from './local-row-owners.ts'
import { columnsOf } from './schema.ts'
import { syncQueue } from './sync-queue.ts'
import { deleteSyncState, getSyncState } from './sync-state.ts'

type Database = Connection.Database
type Row = Record<string, unknown> & { id: string }

interface LocalModeImport {
  imported: number
  /** Copied rows by table. */
  tables: Record<string, number>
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

/** Rows are indexed as they are copied, which takes minutes for years of them: keys and pages must not wait. */
const STEP_MS = 10

/**
 * Copies into the open account what its user made while nobody was signed in. The local rows stay. A copy that is cut
 * off goes on at the next sign-in.
 */
export async function importLocalModeData(): Promise<LocalModeImport | undefined> {
  const userId = getCurrentUserId()
  const localPath = getUserDbPath(LOCAL_USER_ID)
  if (!userId || userId === LOCAL_USER_ID || !existsSync(localPath)) return undefined
  const database = getDatabase()
  const local = new Connection(localPath)
  try {
    const names = Object.keys(IMPORTABLE_TABLES).filter((table) => columnsOf(local, table).length > 0)
    // Before they are copied: a process killed in between must not leave them to a second account.
    settleOwners(local, userId, names)
    if (getSyncState(IS_NEW)) {
      awaitAllAgain(local, userId)
      deleteSyncState(IS_NEW)
    }
    const tables: Record<string, number> = {}
    for (const table of names) {
      tables[table] = await copyRows(local, database.$client, table, waitingRows(local, userId, table))
    }
    const imported = Object.values(tables).reduce((sum, count) => sum + count, 0)
    if (imported === 0) return undefined
    log.info(`Imported ${imported} local-mode row(s) into ${userId}: ${JSON.stringify(tables)}`)
    announceStale(database)
    return { imported, tables }
  } finally {
    local.close()
  }
}

/** Answers how many of them the account didn't have. */
async function copyRows(local: Database, account: Database, table: string, ids: string[]): Promise<number> {
  const { changes, parent } = IMPORTABLE_TABLES[table] as ImportableTable
  // By name: databases of different versions hold the same columns in different orders.
  const known = columnsOf(account, table)
  const columns = columnsOf(local, table).filter((column) => known.includes(column))
  const read = local.prepare<[string], Row>(`SELECT * FROM ${table} WHERE id = ?`)
  const insert = account.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns.map((column) => `"${column}"`).join(', ')})
      SELECT ${columns.map((column) => `@${column}`).join(', ')}
      ${parent ? `WHERE EXISTS (SELECT 1 FROM ${parent.table} WHERE id = @${parent.column})` : ''}`,
  )
  const markCopied = copyMarker(local, table)
  let copied = 0
  const insertSome = account.transaction(() => {
    const until = performance.now() + STEP_MS
    while (ids.length > 0 && performance.now() < until) {
      const id = ids.pop() as string
      markCopied(id)
      const row = read.get(id)
      if (!row || insert.run(row).changes === 0) continue
      copied += 1
      for (const change of changes(row)) syncQueue.pushOne(...change, [])
    }
  })
  // Marked at each step: what the user deletes meanwhile must not come back once a copy that was cut off goes on.
  const copySome = local.transaction(insertSome)
  while (ids.length > 0) {
    copySome()
    await setImmediate()
  }
  return copied
}
