import { setImmediate } from 'node:timers/promises'
import { parentOf, type SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { isUnwritable } from '../data/damage.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { applyRemoteBuiltins, fetchRemoteBuiltins } from './builtin-prompt-sync.ts'
import { cursorKey, isAfter, MIN_UUID, parseCursor, readPages, rewind, rowCursor } from './cursor.ts'
import { type DeferredRows, loadDeferred, saveDeferred } from './deferred-rows.ts'
import { fetchRemoteMemoTagKeys, reconcileMemoTags } from './memo-tag-sync.ts'
import { pendingOp, pendingOps } from './outbox.ts'
import type { RemoteRow } from './remote-port.ts'
import { applyRemoteSettings, fetchRemoteSettings, SETTINGS_ROW_ID } from './settings-sync.ts'
import { passAbort } from './sync-errors.ts'
import { LAST_PULL_AT, markChanged, ROWS_AT_ONCE, type SyncRun } from './sync-run.ts'
import type { ApplyAnswer, TableAdapter } from './sync-types.ts'
import { pullTombstones } from './tombstones.ts'

const log = getLogger('SyncEngine')

const PULL_PAGE_SIZE = 500
const DEFERRED_RETRY_BATCH = 50
const MOST_RETRIES = 5

/** Takes over what other devices changed. A step that fails is told in the result, and the others still run. */
export async function pullChanges(run: SyncRun): Promise<void> {
  const { context, result } = run
  const failed = new Set<SyncEntity>()
  result.isUpToDate = true
  /** Answers whether it worked. */
  const attempt = async (name: string, work: () => Promise<void>): Promise<boolean> => {
    try {
      await work()
      return true
    } catch (thrown) {
      passAbort(thrown)
      result.isUpToDate = false
      const error = `${name}: ${causeOf(thrown)}`
      if (!result.errors.includes(error)) result.errors.push(error)
      log.warn(`Pull ${name} failed: ${causeOf(thrown)}`)
      return false
    }
  }
  const countPulled = (entity: SyncEntity, changes: number) => {
    if (changes === 0) return
    markChanged(run, entity)
    result.pulled += changes
  }

  for (const adapter of TABLE_ADAPTERS) {
    run.checkpoint()
    const { entity } = adapter
    const parent = parentOf(entity)
    if (parent && failed.has(parent)) {
      log.info(`Pull ${entity} skipped: parent ${parent} failed in this run`)
      failed.add(entity)
    } else if (!(await attempt(entity, () => pullEntity(run, adapter)))) failed.add(entity)
  }

  await attempt('tombstones', () => pullTombstones(run))

  if (!failed.has('history')) {
    await attempt('memo_tags', async () => {
      const keys = await fetchRemoteMemoTagKeys(context.remote, context.userId)
      run.checkpoint()
      countPulled('memo_tags', reconcileMemoTags(keys, pendingOps('memo_tags'), run.now()))
    })
  }

  const areSettingsPending = () => pendingOp('user_settings', SETTINGS_ROW_ID) !== null
  if (!areSettingsPending()) {
    await attempt('user_settings', async () => {
      const row = await fetchRemoteSettings(context)
      run.checkpoint()
      // Asked again: the user may have chosen something during the wait.
      if (row && !areSettingsPending() && applyRemoteSettings(row)) countPulled('user_settings', 1)
    })
  }

  await attempt('builtin_instructions', async () => {
    const builtins = await fetchRemoteBuiltins(context)
    run.checkpoint()
    const pending = pendingOps('builtin_instructions')
    countPulled('custom_instructions', applyRemoteBuiltins(builtins, pending))
  })

  run.checkpoint()
  if (result.errors.length === 0) setSyncState(LAST_PULL_AT, String(run.now()))
}

async function pullEntity(run: SyncRun, adapter: TableAdapter): Promise<void> {
  const { entity, pull } = adapter
  const saved = parseCursor(getSyncState(cursorKey(entity)))
  let newest = saved
  let seen = 0
  const known = loadDeferred(entity)
  const deferred = await retryDeferred(run, adapter)

  const pages = readPages(run.context.remote, {
    ...pull,
    table: entity,
    userId: run.context.userId,
    cursorColumn: 'updated_at',
    after: rewind(saved, MIN_UUID),
    limit: PULL_PAGE_SIZE,
  })
  for await (const page of pages) {
    run.checkpoint()
    for (const row of page) {
      seen++
      if (seen % ROWS_AT_ONCE === 0) await setImmediate()
      const { id } = row
      if (typeof id === 'string') {
        const answer = await applyOne(run, adapter, row, id)
        if (answer === 'deferred') deferred.set(id, deferred.get(id) ?? 0)
        else deferred.delete(id)
      }
      const cursor = rowCursor(row, 'updated_at')
      if (cursor && isAfter(cursor, newest)) newest = cursor
    }
    run.reportProgress(entity, seen)
  }

  run.checkpoint()
  for (const [id, retries] of loadDeferred(entity)) if (!known.has(id)) deferred.set(id, retries)
  saveDeferred(entity, deferred)
  if (newest !== saved) setSyncState(cursorKey(entity), JSON.stringify(newest))
}

/** A local change that still waits wins: it is pushed later. */
async function applyOne(run: SyncRun, adapter: TableAdapter, row: RemoteRow, id: string): Promise<ApplyAnswer> {
  run.checkpoint()
  const { entity } = adapter
  if (pendingOp(entity, id)) return false
  try {
    const answer = await adapter.applyRemote(row, run.context)
    if (answer === true) {
      markChanged(run, entity)
      run.result.pulled++
    }
    return answer
  } catch (thrown) {
    passAbort(thrown)
    // Reading goes on from here once there is room again.
    if (isUnwritable(thrown)) throw thrown
    log.warn(`Apply ${entity}/${id} failed: ${causeOf(thrown)}`)
    return 'deferred'
  }
}

/** Rows whose parent or parts were missing are asked for again by id, and given up in the end. */
async function retryDeferred(run: SyncRun, adapter: TableAdapter): Promise<DeferredRows> {
  const { entity, pull } = adapter
  const { remote, userId } = run.context
  const deferred = loadDeferred(entity)
  for (const [id, retries] of [...deferred].slice(0, DEFERRED_RETRY_BATCH)) {
    const failAgain = (reason: string) => {
      if (retries + 1 < MOST_RETRIES) deferred.set(id, retries + 1)
      else {
        deferred.delete(id)
        log.info(`Giving up on deferred ${entity}/${id} after ${retries + 1} attempt(s): ${reason}`)
      }
    }
    if (pendingOp(entity, id)) {
      deferred.delete(id)
      continue
    }
    let rows: RemoteRow[]
    try {
      const filters = [{ column: 'id', op: 'eq' as const, value: id }, ...(pull.filters ?? [])]
      rows = await remote.selectWhere(entity, userId, filters, pull.columns)
    } catch (thrown) {
      run.checkpoint()
      failAgain(causeOf(thrown))
      continue
    }
    run.checkpoint()
    const row = rows.find((row) => row.id === id)
    const answer = row && (await applyOne(run, adapter, row, id))
    if (answer === 'deferred') failAgain('something that it belongs to is missing')
    else deferred.delete(id)
  }
  return deferred
}
