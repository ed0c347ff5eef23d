import { setImmediate } from 'node:timers/promises'
import { isSyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { isUnwritable } from '../data/damage.ts'
import { emptyWriteAheadLog } from '../data/database.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { adapterFor, TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { MIN_SERIAL, MIN_UUID, parseCursor, readPages, remoteTimeAfter } from './cursor.ts'
import { isReconciled } from './first-reconcile.ts'
import { dropEntry, pendingOp, pendingOps } from './outbox.ts'
import type { RemoteRow, SyncCursor } from './remote-port.ts'
import { readRemoteVersions } from './remote-versions.ts'
import { LAST_PULL_AT, markChanged, type SyncRun } from './sync-run.ts'
import type { TableAdapter } from './sync-types.ts'
import { readNews } from './table-reading.ts'
import {
  earliestDeletedAt,
  isRestoredAfter,
  type TombstoneReference,
  tombstoneWindowExpired,
} from './tombstone-policy.ts'

const log = getLogger('SyncEngine')

const PAGE_SIZE = 500
const TOMBSTONES_PULLED_AT = 'tombstones:pulledAt'

/** Removes here what other devices deleted. */
export async function pullTombstones(run: SyncRun): Promise<void> {
  const saved = parseCursor(getSyncState('cursor:tombstones'))
  if (saved && tombstoneWindowExpired(lastTombstonePullAt(saved), run.now())) await reconcileAfterPrunedTombstones(run)

  const pages = readNews(run, {
    name: 'tombstones',
    table: 'sync_tombstones',
    cursorColumn: 'deleted_at',
    lowestId: MIN_SERIAL,
    limit: PAGE_SIZE,
    columns: 'id,table_name,row_id,deleted_at',
  })
  for await (const page of pages) {
    const deletedBefore = run.result.deleted
    for (const [adapter, deletions] of byAdapter(page)) await applyTombstones(run, adapter, deletions)
    if (run.result.deleted > deletedBefore) emptyWriteAheadLog()
  }
  setSyncState(TOMBSTONES_PULLED_AT, String(run.now()))
}

function byAdapter(page: readonly RemoteRow[]): Map<TableAdapter, TombstoneReference[]> {
  const groups = new Map<TableAdapter, TombstoneReference[]>()
  for (const { table_name: table, row_id: id, deleted_at: deletedAt } of page) {
    const adapter = isSyncEntity(table) ? adapterFor(table) : null
    if (!adapter || typeof id !== 'string') continue
    const group = groups.get(adapter) ?? []
    group.push({ id, deletedAt: typeof deletedAt === 'string' ? deletedAt : null })
    groups.set(adapter, group)
  }
  return groups
}

async function applyTombstones(
  run: SyncRun,
  adapter: TableAdapter,
  deletions: readonly TombstoneReference[],
): Promise<void> {
  const { entity } = adapter
  const present = deletions.filter(({ id }) => adapter.hasLocal(id))
  const restored = await findRestoredRows(run, adapter, present)
  run.checkpoint()
  for (const { id } of present) {
    if (restored.has(id)) {
      log.info(`Tombstone ${entity}/${id} skipped: row was restored on the server`)
      continue
    }
    if (adapter.isInProgress?.(id)) {
      // Or its end would have no row to be saved in.
      await adapter.push(run.context, [id])
      run.checkpoint()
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
async function findRestoredRows(
  run: SyncRun,
  adapter: TableAdapter,
  deletions: readonly TombstoneReference[],
): Promise<Set<string>> {
  const restored = new Set<string>()
  const earliest = earliestDeletedAt(deletions)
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
    after: { ts: earliest, id: MIN_UUID },
    limit: PAGE_SIZE,
    columns: 'id,updated_at',
    filters: adapter.filters,
  })
  for await (const page of pages) {
    run.checkpoint()
    for (const { id, updated_at: updatedAt } of page) {
      if (typeof id === 'string' && isRestoredAfter(updatedAt, deletedAt.get(id))) restored.add(id)
    }
    if (restored.size === deletedAt.size) break
  }
  return restored
}

function lastTombstonePullAt(cursor: SyncCursor): number | null {
  const times = [getSyncState(TOMBSTONES_PULLED_AT), getSyncState(LAST_PULL_AT)].map((text) =>
    Number(text ?? Number.NaN),
  )
  return [...times, Date.parse(cursor.ts)].find(Number.isFinite) ?? null
}

/**
 * For a device that was away for so long that deletion records are gone: what the server no longer has was
 * deleted, unless its change still waits here.
 */
async function reconcileAfterPrunedTombstones(run: SyncRun): Promise<void> {
  if (!isReconciled()) return
  const before = run.result.deleted
  for (const adapter of TABLE_ADAPTERS) {
    const local = adapter.listLocalVersions()
    if (local.length === 0) continue
    const remoteIds = await listAllRemoteIds(run, adapter)
    const pending = pendingOps(adapter.entity)
    for (const { id } of local) {
      const isKept = remoteIds.has(id) || pending.has(id) || adapter.isInProgress?.(id)
      if (!isKept) removeLocally(run, adapter, id, 'Reconcile')
    }
  }
  log.warn(`Tombstone retention exceeded; full reconcile removed ${run.result.deleted - before} stale local row(s)`)
}

async function listAllRemoteIds(run: SyncRun, adapter: TableAdapter): Promise<Set<unknown>> {
  const ids = new Set<unknown>()
  for await (const { id } of readRemoteVersions(run, adapter)) ids.add(id)
  return ids
}
