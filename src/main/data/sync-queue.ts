import { isDeepStrictEqual } from 'node:util'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'

interface SyncQueue {
  /**
   * Tells which fields were changed: of all others, what other devices made of them stays. A new row names none. Where
   * nothing is said of them, the whole row counts as changed.
   */
  pushOne(entity: SyncEntity, id: string, changed?: readonly string[]): void
  pushDelete(entity: SyncEntity, id: string): void
}

/**
 * Takes each changed row for the account's other devices. Whoever stores such rows names them here and
 * needs to know nothing of the account; start-up connects it, and until then nothing is queued.
 */
export const syncQueue: SyncQueue = {
  pushOne() {},
  pushDelete() {},
}

/** Names the fields in which a row is another than before. */
export function changedFields<Row extends object>(before: Row, after: Row): string[] {
  return Object.entries(after).flatMap(([name, value]) =>
    isDeepStrictEqual(value, before[name as keyof Row]) ? [] : [name],
  )
}

export function connectSyncQueue(target: SyncQueue): void {
  Object.assign(syncQueue, target)
}
