import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'

const MOST_KEPT = 500

const deferredKey = (entity: SyncEntity) => `deferred:${entity}`

/** Remote rows that could not be applied yet, with the number of tries since; the oldest first. */
export function loadDeferred(entity: SyncEntity): Map<string, number> {
  const value = parseJsonOrNull(getSyncState(deferredKey(entity)))
  const members = isRecord(value) ? Object.entries(value) : []
  return new Map(members.filter((member): member is [string, number] => Number.isFinite(member[1])))
}

/** Has the server's version of a row fetched at the next pull, however old it is. */
export function deferRow(entity: SyncEntity, id: string, tries = 0): void {
  save(entity, loadDeferred(entity).set(id, tries))
}

export function forgetDeferred(entity: SyncEntity, id: string): void {
  const rows = loadDeferred(entity)
  if (rows.delete(id)) save(entity, rows)
}

function save(entity: SyncEntity, rows: ReadonlyMap<string, number>): void {
  setSyncState(deferredKey(entity), JSON.stringify(Object.fromEntries([...rows].slice(-MOST_KEPT))))
}
