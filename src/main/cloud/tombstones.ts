import { setImmediate } from 'node:timers/promises'
import { isSyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { isUnwritable } from '../data/damage.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { adapterFor, TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import {
  isAfter,
  LOWEST_SERIAL,
  LOWEST_UUID,
  parseCursor,
  readPages,
  remoteTimeAfter,
  rewind,
  rowCursor,
  type SyncCursor,
} from './cursor.ts'
import { isReconciled } from './first-reconcile.ts'
import { dropEntry, pendingOp, pendingOps } from './outbox.ts'
import { readRemoteVersions } from './remote-versions.ts'
import type { RemoteRow } from './sync-remote.ts'
import { markChanged, type SyncRun } from './sync-run.ts'
import type { TableAdapter } from './sync-types.ts'

const log = getLogger('SyncEngine')

const PAGE_SIZE = 500
/** The server keeps deletion records a little longer than this. */
const RETENTION_MS = 173 * 24 * 60 * 60 * 1000
const CURSOR = 'cursor:tombstones'
const PULLED_AT = 'tombstones:pulledAt'

interface Deletion {
  id: string
  deletedAt: string | null
}

/** Removes here what other devices deleted. A reading that fails starts at the same place again. */
export async function pullTombstones(run: SyncRun): Promise<void> {
  const saved = parseCursor(getSyncState(CURSOR))
  if (saved && isRetentionOver(saved, run.now())) await removeWhatServerLacks(run)

  let newest: SyncCursor | null = saved
  const pages = readPages(run.context.remote, {
    table: 'sync_tombstones',
    userId: run.context.userId,
    cursorColumn: 'deleted_at',
    after: rewind(saved, LOWEST_SERIAL),
    limit: PAGE_SIZE,
    columns: 'id,table_name,row_id,deleted_at',
  })
  for await (const page of pages) {
    run.checkpoint()
    for (const [adapter, deletions] of byAdapter(page)) await applyDeletions(run, adapter, deletions)
    for (const row of page) {
      const cursor = rowCursor(row, 'deleted_at')
      if (cursor && isAfter(cursor, newest)) newest = cursor
    }
  }

  run.checkpoint()
  if (newest && newest !== saved) setSyncState(CURSOR, JSON.stringify(newest))
  setSyncState(PULLED_AT, String(run.now()))
}

function byAdapter(page: readonly RemoteRow[]): Map<TableAdapter, Deletion[]> {
  const groups = new Map<TableAdapter, Deletion[]>()
  for (const { table_name: table, row_id: id, deleted_at: deletedAt } of page) {
    const adapter = isSyncEntity(table) ? adapterFor(table) : null
    if (!adapter || typeof id !== 'string') continue
    const group = groups.get(adapter) ?? []
    group.push({ id, deletedAt: typeof deletedAt === 'string' ? deletedAt : null })
    groups.set(adapter, group)
  }
  return groups
}

async function applyDeletions(run: SyncRun, adapter: TableAdapter, deletions: readonly Deletion[]): Promise<void> {
  const { entity } = adapter
  const present = deletions.filter(({ id }) => adapter.hasLocal(id))
  const restored = await findRestored(run, adapter, present)
  run.checkpoint()
  for (const { id } of present) {
    if (restored.has(id)) {
      log.info(`Tombstone ${entity}/${id} skipped: row was restored on the server`)
      continue
    }
    // Taking a text out of the search index takes a moment, and another device may have deleted years of them.
    await setImmediate()
    run.checkpoint()
    // A deletion of our own stays: the row may have been written again after this one.
    if (pendingOp(entity, id) === 'upsert') dropEntry(entity, id)
    removeLocally(run, adapter, id, 'Tombstone')
  }
}

function removeLocally(run: SyncRun, { entity, deleteLocal }: TableAdapter, id: string, reason: string): void {
  try {
    if (!deleteLocal(id)) return
    run.result.deleted++
    markChanged(run, entity)
  } catch (thrown) {
    if (isUnwritable(thrown)) throw thrown
    log.warn(`${reason} ${entity}/${id} failed: ${causeOf(thrown)}`)
  }
}

/** Which of the rows were written again after their deletion. */
async function findRestored(run: SyncRun, adapter: TableAdapter, deletions: readonly Deletion[]): Promise<Set<string>> {
  const restored = new Set<string>()
  const earliest = earliestOf(deletions)
  if (!earliest) return restored
  /** Of a row that was deleted more than once the last time counts. */
  const deletedAt = new Map<string, string>()
  for (const { id, deletedAt: time } of deletions) {
    const other = deletedAt.get(id)
    if (time && (!other || remoteTimeAfter(time, other))) deletedAt.set(id, time)
  }
  const pages = readPages(run.context.remote, {
    table: adapter.entity,
    userId: run.context.userId,
    cursorColumn: 'updated_at',
    after: { ts: earliest, id: LOWEST_UUID },
    limit: PAGE_SIZE,
    columns: 'id,updated_at',
    filters: adapter.pull.filters,
  })
  for await (const page of pages) {
    run.checkpoint()
    for (const { id, updated_at: updatedAt } of page) {
      const time = typeof id === 'string' ? deletedAt.get(id) : undefined
      if (time && typeof updatedAt === 'string' && remoteTimeAfter(updatedAt, time)) restored.add(id as string)
    }
    if (restored.size === deletedAt.size) break
  }
  return restored
}

function earliestOf(deletions: readonly Deletion[]): string | null {
  const times = deletions.flatMap(({ deletedAt }) => deletedAt ?? [])
  return times.reduce<string | null>((least, time) => (least && !remoteTimeAfter(least, time) ? least : time), null)
}

function isRetentionOver(cursor: SyncCursor, now: number): boolean {
  const times = [getSyncState(PULLED_AT), getSyncState('lastPullAt')].map((text) => Number(text ?? Number.NaN))
  const last = [...times, Date.parse(cursor.ts)].find(Number.isFinite)
  return last !== undefined && now - last > RETENTION_MS
}

/**
 * For a device that was away for so long that deletion records are gone: what the server no longer has was
 * deleted, unless its change still waits here.
 */
async function removeWhatServerLacks(run: SyncRun): Promise<void> {
  if (!isReconciled()) return
  const before = run.result.deleted
  for (const adapter of TABLE_ADAPTERS) {
    const local = adapter.listLocalVersions()
    if (local.length === 0) continue
    const remoteIds = await listRemoteIds(run, adapter)
    const pending = pendingOps(adapter.entity)
    for (const { id } of local) {
      if (!remoteIds.has(id) && !pending.has(id)) removeLocally(run, adapter, id, 'Reconcile')
    }
  }
  log.warn(`Tombstone retention exceeded; full reconcile removed ${run.result.deleted - before} stale local row(s)`)
}

async function listRemoteIds(run: SyncRun, adapter: TableAdapter): Promise<Set<unknown>> {
  const ids = new Set<unknown>()
  for await (const { id } of readRemoteVersions(run, adapter)) ids.add(id)
  return ids
}
