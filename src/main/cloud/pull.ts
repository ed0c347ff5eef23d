import { parentOf, type SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { isUnwritable } from '../data/damage.ts'
import { setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { takeShortTurns } from '../system/short-turns.ts'
import { haveLongTexts } from './adapters/synced-rows.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { applyRemoteBuiltins, fetchRemoteBuiltins } from './builtin-prompt-sync.ts'
import { MIN_UUID } from './cursor.ts'
import { deferRow, forgetDeferred, loadDeferred } from './deferred-rows.ts'
import { isReconciled } from './first-reconcile.ts'
import { fetchRemoteMemoTagKeys, reconcileMemoTags } from './memo-tag-sync.ts'
import { pendingOp, pendingOps } from './outbox.ts'
import type { RemoteRow } from './remote-port.ts'
import { applyRemoteSettings, areSettingsWaiting, fetchRemoteSettings } from './settings-sync.ts'
import { passAbort, toSyncRemoteError } from './sync-errors.ts'
import { LAST_PULL_AT, markChanged, type SyncRun } from './sync-run.ts'
import type { ApplyAnswer, TableAdapter } from './sync-types.ts'
import { readNews } from './table-reading.ts'
import { pullTombstones } from './tombstones.ts'

const log = getLogger('SyncEngine')

const PULL_PAGE_SIZE = 500
const TEXTS_PAGE_SIZE = 25
const DEFERRED_RETRY_BATCH = 50
const MOST_RETRIES = 5

/** Takes over what other devices changed. A step that fails is told in the result, and the others still run. */
export async function pullChanges(run: SyncRun): Promise<void> {
  const { context, result } = run
  const failed = new Set<string>()
  /** Answers what came of it, nothing if it failed. Once the line is dead the steps that follow need not try. */
  const attempt = async <Answer>(name: string, work: () => Answer | Promise<Answer>): Promise<Answer | undefined> => {
    try {
      run.checkpoint()
      if (!result.isOffline) return await work()
    } catch (thrown) {
      passAbort(thrown)
      result.isOffline = toSyncRemoteError(thrown).code === 'network'
      const error = `${name}: ${causeOf(thrown)}`
      if (!result.errors.includes(error)) result.errors.push(error)
      log.warn(`Pull ${name} failed: ${causeOf(thrown)}`)
    }
    failed.add(name)
    return undefined
  }
  const countPulled = (entity: SyncEntity, changes: number | undefined) => {
    if (!changes) return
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
    } else await attempt(entity, () => pullEntity(run, adapter))
  }
  await attempt('tombstones', () => pullTombstones(run))

  // What the server doesn't have was deleted, unless it never had it.
  if (isReconciled()) {
    if (!failed.has('history')) {
      const pullTags = async () => {
        const keys = await fetchRemoteMemoTagKeys(context.remote, context.userId)
        run.checkpoint()
        return reconcileMemoTags(keys, pendingOps('memo_tags'), run.now())
      }
      countPulled('memo_tags', await attempt('memo_tags', pullTags))
    }
    const pullBuiltins = async () => {
      const builtins = await fetchRemoteBuiltins(context)
      run.checkpoint()
      return applyRemoteBuiltins(builtins, pendingOps('builtin_instructions'))
    }
    countPulled('custom_instructions', await attempt('builtin_instructions', pullBuiltins))
  }
  const pullSettings = async () => {
    const settings = await fetchRemoteSettings(context)
    run.checkpoint()
    return Number(settings !== null && !areSettingsWaiting() && applyRemoteSettings(settings))
  }
  countPulled('user_settings', await attempt('user_settings', pullSettings))

  run.checkpoint()
  result.isUpToDate = failed.size === 0
  if (result.errors.length === 0) setSyncState(LAST_PULL_AT, String(run.now()))
}

async function pullEntity(run: SyncRun, adapter: TableAdapter): Promise<void> {
  const { entity, filters, rows } = adapter
  const waiting = [...loadDeferred(entity).keys()].slice(0, DEFERRED_RETRY_BATCH)
  const limit = haveLongTexts(rows) ? TEXTS_PAGE_SIZE : PULL_PAGE_SIZE
  const pages = readNews(run, {
    name: `rows:${entity}`,
    table: entity,
    filters,
    cursorColumn: 'updated_at',
    lowestId: MIN_UUID,
    limit,
  })
  let seen = 0
  const giveWay = takeShortTurns()
  for await (const page of pages) {
    const deferred = loadDeferred(entity)
    const pulledBefore = run.result.pulled
    for (const row of page) {
      seen++
      await giveWay()
      const { id } = row
      if (typeof id !== 'string') continue
      const answer = await applyOne(run, adapter, row, id)
      if (answer === 'deferred') deferRow(entity, id, deferred.get(id))
      else if (deferred.has(id)) forgetDeferred(entity, id)
    }
    run.reportProgress(entity, seen)
    // More follow, and whoever has just signed in must not wait for years of them to see the first.
    if (page.length === limit && run.result.pulled > pulledBefore) run.reportArrival(entity)
  }
  // Last, because a server that is out of order must not use up their tries.
  await retryDeferred(run, adapter, waiting)
}

/** What is deleted here stays so. */
async function applyOne(run: SyncRun, adapter: TableAdapter, row: RemoteRow, id: string): Promise<ApplyAnswer> {
  run.checkpoint()
  const { entity } = adapter
  if (pendingOp(entity, id) === 'delete') return false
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
async function retryDeferred(run: SyncRun, adapter: TableAdapter, ids: readonly string[]): Promise<void> {
  const { entity, filters = [] } = adapter
  const { remote, userId } = run.context
  for (const id of ids) {
    const retries = loadDeferred(entity).get(id)
    if (retries === undefined) continue
    const failAgain = (reason: string) => {
      if (retries + 1 < MOST_RETRIES) return deferRow(entity, id, retries + 1)
      forgetDeferred(entity, id)
      log.info(`Giving up on deferred ${entity}/${id} after ${retries + 1} attempt(s): ${reason}`)
    }
    if (pendingOp(entity, id) === 'delete') {
      forgetDeferred(entity, id)
      continue
    }
    let rows: RemoteRow[]
    try {
      rows = await remote.selectWhere(entity, userId, [{ column: 'id', op: 'eq', value: id }, ...filters])
    } catch (thrown) {
      run.checkpoint()
      failAgain(causeOf(thrown))
      continue
    }
    run.checkpoint()
    const row = rows.find((row) => row.id === id)
    const answer = row && (await applyOne(run, adapter, row, id))
    if (answer === 'deferred') failAgain('something that it belongs to is missing')
    else forgetDeferred(entity, id)
  }
}
