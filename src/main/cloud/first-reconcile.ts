import { setImmediate } from 'node:timers/promises'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { getDatabase } from '../data/database.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { meetFields } from './adapters/synced-rows.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { agree, readAgreements } from './agreements.ts'
import { fetchRemoteAudioOwners, isAudioSyncEnabled, listLocalAudioOwners } from './audio-sync.ts'
import { editedBuiltinsDifferingFrom, fetchRemoteBuiltins } from './builtin-prompt-sync.ts'
import { fetchRemoteMemoTagKeys, listLocalMemoTagKeys } from './memo-tag-sync.ts'
import { enqueueChange } from './outbox.ts'
import { readRemoteVersions } from './remote-versions.ts'
import { beginSettings, fetchRemoteSettings, SETTINGS_ROW_ID } from './settings-sync.ts'
import type { SyncRun } from './sync-run.ts'
import type { LocalVersion, TableAdapter } from './sync-types.ts'

const log = getLogger('SyncEngine')

/** Then whatever else the program does has its turn. */
const QUEUED_AT_ONCE = 50
/** In an account's database: its rows were compared with the server's once. */
export const BACKFILL_FLAG = 'backfill:v1'

export function isReconciled(): boolean {
  return getSyncState(BACKFILL_FLAG) === 'done'
}

/**
 * Queues what the server lacks or holds in an older version: rows from before the first sign-in. Comes only
 * after the remote deletions were read to the end, or it would bring deleted rows back.
 */
export async function backfillIfNeeded(run: SyncRun): Promise<void> {
  if (isReconciled()) return
  const { remote, userId } = run.context
  const now = run.now()
  const missing: [SyncEntity, string][] = []

  for (const adapter of TABLE_ADAPTERS) {
    const local = adapter.listLocalVersions()
    if (local.length === 0) continue
    const known = await fetchRemoteVersions(run, adapter)
    await noteKnownRows(
      run,
      adapter,
      local.filter(({ id }) => known.has(id)),
    )
    const isNewer = ({ id, updatedAt }: LocalVersion) => updatedAt > (known.get(id) ?? Number.NEGATIVE_INFINITY)
    for (const row of local) if (isNewer(row)) missing.push([adapter.entity, row.id])
  }

  const tags = listLocalMemoTagKeys()
  if (tags.size > 0) {
    const known = await fetchRemoteMemoTagKeys(remote, userId)
    run.checkpoint()
    for (const key of tags) if (!known.has(key)) missing.push(['memo_tags', key])
  }

  const settings = await fetchRemoteSettings(run.context)
  run.checkpoint()
  if (!settings) {
    // Another device may be the first to send them, and then its choices stand.
    beginSettings()
    missing.push(['user_settings', SETTINGS_ROW_ID])
  }

  const builtins = await fetchRemoteBuiltins(run.context)
  run.checkpoint()
  for (const id of editedBuiltinsDifferingFrom(builtins)) missing.push(['builtin_instructions', id])

  for (const owner of isAudioSyncEnabled() ? (['history', 'meeting'] as const) : []) {
    const local = await listLocalAudioOwners(owner)
    run.checkpoint()
    if (local.length === 0) continue
    const known = await fetchRemoteAudioOwners(remote, userId, owner)
    run.checkpoint()
    for (const id of local) if (!known.has(id)) missing.push([`${owner}_audio`, id])
  }

  run.checkpoint()
  for (let start = 0; start < missing.length; start += QUEUED_AT_ONCE) {
    getDatabase().transaction(() => {
      for (const [entity, id] of missing.slice(start, start + QUEUED_AT_ONCE)) enqueueChange(entity, id, 'upsert', now)
    })
    await setImmediate()
    run.checkpoint()
  }
  setSyncState(BACKFILL_FLAG, 'done', now)
  log.info(`Backfill queued ${missing.length} local change(s) for ${userId}`)
}

/** Rows that the server has though this database never read them there: all that they hold here may be newer. */
async function noteKnownRows(
  run: SyncRun,
  { entity, rows }: TableAdapter,
  known: readonly LocalVersion[],
): Promise<void> {
  meetFields(rows)
  for (let start = 0; start < known.length; start += QUEUED_AT_ONCE) {
    const ids = known.slice(start, start + QUEUED_AT_ONCE).map(({ id }) => id)
    const agreements = readAgreements(entity, ids)
    getDatabase().transaction(() => {
      for (const id of ids) if (!agreements.has(id)) agree(entity, id, { isThere: true, marks: new Map() })
    })
    await setImmediate()
    run.checkpoint()
  }
}

async function fetchRemoteVersions(run: SyncRun, adapter: TableAdapter): Promise<Map<string, number>> {
  const versions = new Map<string, number>()
  for await (const { id, updated_at: updatedAt } of readRemoteVersions(run, adapter)) {
    const time = typeof updatedAt === 'string' ? Date.parse(updatedAt) : Number.NaN
    if (typeof id === 'string' && !Number.isNaN(time)) versions.set(id, time)
  }
  return versions
}
