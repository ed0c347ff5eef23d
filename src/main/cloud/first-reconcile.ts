import { setImmediate } from 'node:timers/promises'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { getDatabase } from '../data/database.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { fetchRemoteAudioOwners, isAudioSyncEnabled, listLocalAudioOwners } from './audio-sync.ts'
import { editedBuiltinsDifferingFrom, fetchRemoteBuiltins } from './builtin-prompt-sync.ts'
import { fetchRemoteMemoTagKeys, listLocalMemoTagKeys } from './memo-tag-sync.ts'
import { enqueueChange } from './outbox.ts'
import { readRemoteVersions } from './remote-versions.ts'
import { fetchRemoteSettings, SETTINGS_ROW_ID } from './settings-sync.ts'
import type { SyncRun } from './sync-run.ts'
import type { TableAdapter } from './sync-types.ts'

const log = getLogger('SyncEngine')

/** Then whatever else the program does has its turn. */
const QUEUED_AT_ONCE = 50
/** In an account's database: its rows were compared with the server's once. */
const BACKFILL_FLAG = 'backfill:v1'

export function isReconciled(): boolean {
  return getSyncState(BACKFILL_FLAG) === 'done'
}

/**
 * Queues what the server lacks or holds in an older version, such as the commands and forms from before the first
 * sign-in. Comes only after the remote deletions were read to the end, or it would bring deleted rows back.
 */
export async function backfillIfNeeded(run: SyncRun): Promise<void> {
  if (isReconciled()) return
  const { remote, userId } = run.context
  const missing: [entity: SyncEntity, id: string, changed?: string[]][] = []

  for (const adapter of TABLE_ADAPTERS) {
    const local = adapter.listLocalVersions()
    if (local.length === 0) continue
    const known = await fetchRemoteVersions(run, adapter)
    for (const { id, updatedAt } of local) {
      const time = known.get(id)
      if (time === undefined) missing.push([adapter.entity, id, []])
      else if (updatedAt > time) missing.push([adapter.entity, id])
    }
  }

  const tags = listLocalMemoTagKeys()
  if (tags.size > 0) {
    const known = await fetchRemoteMemoTagKeys(remote, userId)
    run.checkpoint()
    for (const key of tags) if (!known.has(key)) missing.push(['memo_tags', key])
  }

  const settings = await fetchRemoteSettings(run.context)
  run.checkpoint()
  // All others go with a new row by themselves.
  if (!settings) missing.push(['user_settings', SETTINGS_ROW_ID, ['activeInstructionId']])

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
      for (const [entity, id, changed] of missing.slice(start, start + QUEUED_AT_ONCE)) {
        enqueueChange(entity, id, 'upsert', changed)
      }
    })
    await setImmediate()
    run.checkpoint()
  }
  setSyncState(BACKFILL_FLAG, 'done')
  log.info(`Backfill queued ${missing.length} local change(s) for ${userId}`)
}

async function fetchRemoteVersions(run: SyncRun, adapter: TableAdapter): Promise<Map<string, number>> {
  const versions = new Map<string, number>()
  for await (const { id, updated_at: updatedAt } of readRemoteVersions(run, adapter)) {
    const time = typeof updatedAt === 'string' ? Date.parse(updatedAt) : Number.NaN
    if (typeof id === 'string' && !Number.isNaN(time)) versions.set(id, time)
  }
  return versions
}
