import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'

interface SyncQueue {
  pushOne(entity: SyncEntity, id: string): void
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

export function connectSyncQueue(target: SyncQueue): void {
  Object.assign(syncQueue, target)
}
