import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { isRecord } from '../../shared/is-record.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { parseJsonOrNull } from './adapters/values.ts'

const MOST_KEPT = 500

/** Remote rows that could not be applied yet, with the number of tries since; the oldest first. */
export type DeferredRows = Map<string, number>

const deferredKey = (entity: SyncEntity) => `deferred:${entity}`

export function loadDeferred(entity: SyncEntity): DeferredRows {
  return parseDeferred(getSyncState(deferredKey(entity)))
}

export function parseDeferred(text: string | null): DeferredRows {
  const value = parseJsonOrNull(text)
  const members = isRecord(value) ? Object.entries(value) : []
  return new Map(members.filter((member): member is [string, number] => Number.isFinite(member[1])))
}

export function saveDeferred(entity: SyncEntity, rows: DeferredRows): void {
  const text = JSON.stringify(Object.fromEntries([...rows].slice(-MOST_KEPT)))
  if (text !== (getSyncState(deferredKey(entity)) ?? '{}')) setSyncState(deferredKey(entity), text)
}

/** Has the server's version of a row fetched at the next pull, however old it is. */
export function fetchAgain(entity: SyncEntity, id: string): void {
  saveDeferred(entity, loadDeferred(entity).set(id, 0))
}
