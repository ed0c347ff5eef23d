import { existsSync, readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import Connection from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { getCurrentUserId, getUserDbPath, LOCAL_USER_ID } from '../data/database.ts'
import { CLAIMED_BY } from '../data/local-row-owners.ts'
import { columnsOf } from '../data/schema.ts'
import { getSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('InputTelemetryService')

/** What was collected, each table with the column of its age. */
export const AGING_TABLES = [
  ['input_activity', 'updated_at'],
  ['typing_samples', 'created_at'],
  ['suggestions', 'created_at'],
] as const
const INPUT_TABLES = [...AGING_TABLES.map(([table]) => table), 'personal_phrases', 'phrase_edges']

/** Whoever signs in for good never opens the local mode's database again, whose texts have their end all the same. */
export function deleteOldInClosedDatabases(before: number): void {
  const users = dirname(dirname(getUserDbPath(LOCAL_USER_ID)))
  for (const userId of readdirSync(users)) {
    try {
      inClosedDatabase(userId, (database) => {
        for (const [table, age] of AGING_TABLES) {
          if (hasTable(database, table)) database.prepare(`DELETE FROM ${table} WHERE ${age} < ?`).run(before)
        }
      })
    } catch (thrown) {
      // A damaged one must not keep the others' old texts.
      log.warn(`닫힌 데이터베이스 보존 정리 실패: ${causeOf(thrown)}`)
    }
  }
}

/** The local mode and the account that took its records over are the same person's. */
export function deleteFromOtherDatabaseOfSameUser(): void {
  const isLocal = getCurrentUserId() === LOCAL_USER_ID
  const other = isLocal ? getSyncState(CLAIMED_BY) : LOCAL_USER_ID
  if (!other) return
  inClosedDatabase(other, (database) => {
    if (!isLocal && claimantOf(database) !== getCurrentUserId()) return
    for (const table of INPUT_TABLES) {
      if (hasTable(database, table)) database.prepare(`DELETE FROM ${table}`).run()
    }
  })
}

function inClosedDatabase(userId: string, work: (database: Connection.Database) => void): void {
  if (userId === getCurrentUserId() || !existsSync(getUserDbPath(userId))) return
  // Closing it empties its log as well.
  const database = new Connection(getUserDbPath(userId))
  try {
    database.pragma('secure_delete = ON')
    database.transaction(() => work(database)).immediate()
  } finally {
    database.close()
  }
}

function claimantOf(local: Connection.Database): unknown {
  return hasTable(local, 'sync_state')
    ? local.prepare('SELECT value FROM sync_state WHERE key = ?').pluck().get(CLAIMED_BY)
    : undefined
}

function hasTable(database: Connection.Database, table: string): boolean {
  return columnsOf(database, table).length > 0
}
