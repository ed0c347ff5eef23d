import { type AccountDatabase, getCurrentUserId, getDatabase, isDatabaseOpen, LOCAL_USER_ID } from '../data/database.ts'
import { deleteSyncState, getSyncState, setSyncState } from '../data/sync-state.ts'
import { takeShortTurns } from '../system/short-turns.ts'
import { forJoinedText, type LocalRow, marksOf, meetFields } from './adapters/synced-rows.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { noteLines } from './agreed-lines.ts'
import { agree, forgetReading } from './agreements.ts'
import { isReconciled } from './first-reconcile.ts'
import { pendingOp } from './outbox.ts'
import type { TableAdapter } from './sync-types.ts'

/** Of hours of speech each, in one go. */
const ROWS_AT_ONCE = 5

/** Names the kinds of rows whose joined texts have their lines noted. */
const HAS_LINES = 'has lines'

const takenOver = new WeakMap<AccountDatabase, Promise<void>>()

/**
 * Versions that sent whole rows noted nowhere what they and the server agreed on. It is what their rows hold, but for
 * those that wait to be sent. The place where such a version has stopped reading tells that one has been here, also
 * after this one.
 */
export async function takeOverEarlierRows(): Promise<void> {
  // No server has ever heard of the local mode's rows.
  if (!isDatabaseOpen() || getCurrentUserId() === LOCAL_USER_ID) return
  const database = getDatabase()
  const running = takenOver.get(database) ?? takeOver(database)
  takenOver.set(database, running)
  running.catch(() => takenOver.delete(database))
  await running
}

async function takeOver(database: AccountDatabase): Promise<void> {
  for (const adapter of TABLE_ADAPTERS) {
    const { entity } = adapter
    const traces = [`cursor:${entity}`, `place:${entity}`]
    if (traces.every((key) => getSyncState(key) === null)) continue
    if (isReconciled()) await noteRows(database, adapter)
    if (!isOpen(database)) return
    database.transaction(() => {
      forgetReading(entity)
      for (const key of traces) deleteSyncState(key)
    })
  }
  const joined = TABLE_ADAPTERS.filter(({ rows }) => rows.fields.some(([, { isJoined }]) => isJoined))
  const kinds = joined.map(({ entity }) => entity).join()
  if (getSyncState(HAS_LINES) === kinds) return
  for (const adapter of joined) {
    await noteTexts(database, adapter)
    if (!isOpen(database)) return
  }
  setSyncState(HAS_LINES, kinds)
}

async function noteRows(database: AccountDatabase, adapter: TableAdapter): Promise<void> {
  const { entity, rows } = adapter
  meetFields(rows)
  await forEachRow(database, adapter, (row, isWaiting) => {
    agree(entity, row.id, { isThere: !isWaiting, marks: isWaiting ? new Map() : marksOf(rows, row) })
  })
}

async function noteTexts(database: AccountDatabase, adapter: TableAdapter): Promise<void> {
  await forEachRow(database, adapter, (row, isWaiting) => {
    if (!isWaiting) forJoinedText(adapter.rows, row, noteLines)
  })
}

async function forEachRow(
  database: AccountDatabase,
  { entity, rows, listLocalVersions }: TableAdapter,
  note: (row: LocalRow, isWaiting: boolean) => void,
): Promise<void> {
  const ids = listLocalVersions().map(({ id }) => id)
  const giveWay = takeShortTurns()
  for (let start = 0; start < ids.length; start += ROWS_AT_ONCE) {
    database.transaction(() => {
      for (const row of rows.read(ids.slice(start, start + ROWS_AT_ONCE))) {
        note(row, pendingOp(entity, row.id) !== null)
      }
    })
    await giveWay()
    if (!isOpen(database)) return
  }
}

function isOpen(database: AccountDatabase): boolean {
  return isDatabaseOpen() && getDatabase() === database
}
