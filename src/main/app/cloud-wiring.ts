import { getCloudSyncService } from '../cloud/cloud-sync-service.ts'
import { connectCloudAccess } from '../data/cloud-access.ts'
import { bringRowsToDisk } from '../data/database.ts'
import { connectSyncQueue } from '../data/sync-queue.ts'

/** Gives the cloud account to the features below it, which it stops itself before another account opens. */
export function connectCloudAccount(): void {
  const account = getCloudSyncService()
  // What is dictated before the session is restored waits for it.
  account.peekStoredAccountUserId()
  connectSyncQueue({
    pushOne(entity, id, changed) {
      account.pushOne(entity, id, changed)
      bringRowsToDisk()
    },
    pushDelete(entity, id) {
      account.pushDelete(entity, id)
      bringRowsToDisk()
    },
  })
  connectCloudAccess({
    hasCredentials: () => account.isEnabled() && account.isAuthenticated(),
    accessToken: () => account.backend.accessToken(),
    invoke: (name, body, options) => account.backend.invoke(name, body, options),
    invokeStream: (name, body, signal) => account.backend.invokeStream(name, body, signal),
    getSupabaseUrl: () => account.getSupabaseUrl(),
    getAnonKey: () => account.getAnonKey(),
    createHistoryAudioUrl: (historyId) => account.backend.createHistoryAudioUrl(historyId),
  })
}
