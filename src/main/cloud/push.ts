import { isSyncEntity, type SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { getDatabase } from '../data/database.ts'
import { getLogger } from '../system/logger.ts'
import { haveLongTexts } from './adapters/synced-rows.ts'
import { adapterFor } from './adapters/table-adapters.ts'
import { completeEntry, enqueueChange, failEntry, listDueEntries, type OutboxEntry } from './outbox.ts'
import { SETTINGS_ROW_ID, settingsNeedResyncAfterInstructionPush } from './settings-sync.ts'
import { passAbort } from './sync-errors.ts'
import { deleteOrder, type Push, upsertOrder } from './sync-registry.ts'
import type { SyncRun } from './sync-run.ts'
import type { PushOutcome } from './sync-types.ts'
import { pullTombstones } from './tombstones.ts'

const log = getLogger('SyncEngine')

const PORTION = 100
const TEXTS_PORTION = 10

/**
 * Sends what is due. An upsert of a row that another device deleted would bring it back, so that upserts
 * wait until the deletions are known. `deletionsRead` says so for a run that has just asked.
 */
export async function pushChanges(run: SyncRun, deletionsRead?: boolean): Promise<void> {
  const hasUpserts = () => listDueEntries(run.now()).some(({ op }) => op === 'upsert')
  const maySendUpserts = deletionsRead ?? (!hasUpserts() || (await pullTombstonesBeforePush(run)))
  const due = pushableEntries(listDueEntries(run.now()), maySendUpserts)
  const upserts = byEntity(due, 'upsert')
  const deletes = byEntity(due, 'delete')

  for (const { entity, push } of upsertOrder()) {
    const outcomes = await sendInPortions(run, entity, push, upserts.get(entity))
    if (!outcomes) return
    if (entity === 'custom_instructions' && !upserts.has('user_settings')) resyncSettingsIfDeferred(outcomes)
  }
  for (const { entity, pushDeletes } of deleteOrder()) {
    if (!(await sendInPortions(run, entity, pushDeletes, deletes.get(entity)))) return
  }
}

function pushableEntries(due: readonly OutboxEntry[], deletionsAreInStep: boolean): readonly OutboxEntry[] {
  return deletionsAreInStep ? due : due.filter(({ op }) => op === 'delete')
}

/** Answers whether all of them are known now. */
export async function pullTombstonesBeforePush(run: SyncRun): Promise<boolean> {
  try {
    await pullTombstones(run)
    return true
  } catch (thrown) {
    passAbort(thrown)
    run.result.errors.push(`tombstones: ${causeOf(thrown)}`)
    log.warn(`Pull tombstones before push failed; holding upserts until the next flush: ${causeOf(thrown)}`)
    return false
  }
}

function byEntity(due: readonly OutboxEntry[], op: OutboxEntry['op']): Map<SyncEntity, OutboxEntry[]> {
  const groups = new Map<SyncEntity, OutboxEntry[]>()
  for (const entry of due) {
    if (entry.op !== op || !isSyncEntity(entry.entity)) continue
    const group = groups.get(entry.entity)
    if (group) group.push(entry)
    else groups.set(entry.entity, [entry])
  }
  return groups
}

/** What was sent is noted now and then, so that a long upload that is cut off goes on where it was. */
async function sendInPortions(
  run: SyncRun,
  entity: SyncEntity,
  send: Push,
  entries: readonly OutboxEntry[] = [],
): Promise<PushOutcome[] | null> {
  const sent: PushOutcome[] = []
  const adapter = adapterFor(entity)
  const size = adapter && haveLongTexts(adapter.rows) ? TEXTS_PORTION : PORTION
  for (let start = 0; start < entries.length; start += size) {
    const portion = entries.slice(start, start + size)
    const ids = portion.map(({ rowId }) => rowId)
    const outcomes = await send(run.context, ids)
    run.checkpoint()
    if (!getDatabase().transaction(() => settle(run, entity, portion, outcomes))) return null
    sent.push(...outcomes)
  }
  return sent
}

/** Answers false once the network is gone: the kinds that follow need not try. */
function settle(run: SyncRun, entity: SyncEntity, entries: readonly OutboxEntry[], outcomes: readonly PushOutcome[]) {
  const errors = new Map(outcomes.map(({ id, error }) => [id, error]))
  let isOnline = true
  for (const entry of entries) {
    const error = errors.get(entry.rowId)
    if (error === undefined) continue
    if (error === null) {
      completeEntry(entry)
      run.result.pushed++
      continue
    }
    failEntry(entry, error, run.now())
    run.result.errors.push(`${entity}/${entry.rowId}: ${error.message}`)
    if (error.code === 'network') isOnline = false
  }
  if (!isOnline) log.warn(`Push stopped on ${entity}: network unavailable`)
  return isOnline
}

/** The server can make an instruction the active one only once it has it. */
function resyncSettingsIfDeferred(outcomes: readonly PushOutcome[]): void {
  const sent = outcomes.filter(({ error }) => error === null).map(({ id }) => id)
  if (!settingsNeedResyncAfterInstructionPush(sent)) return
  enqueueChange('user_settings', SETTINGS_ROW_ID, 'upsert', ['activeInstructionId'])
  log.info('Deferred active instruction reached the server; settings re-queued')
}
