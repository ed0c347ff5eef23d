import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { type Backend, startBackend } from '../../../../outside/cloud/backend.ts'
import { openForUser } from '../../data/database.ts'
import { connectSyncQueue } from '../../data/sync-queue.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import { initInMemoryConfig } from '../../settings/config-service.ts'
import { enqueueChange } from '../outbox.ts'
import { SyncEngine } from '../sync-engine.ts'
import { createSupabaseSyncRemote } from '../sync-remote.ts'

interface SyncedAccount {
  backend: Backend
  client: SupabaseClient
  userId: string
  engine: SyncEngine
  /** How far the engine's clock is ahead. */
  clockOffset: number
}

/** Gives each test of a file an account that was just synced for the first time. Needs a data folder. */
export function syncedAccountPerTest(): SyncedAccount & { elsewhere: Backend['database']['query'] } {
  const account = {} as SyncedAccount
  beforeAll(async () => {
    account.backend = await startBackend()
  })
  afterAll(() => account.backend.stop())
  beforeEach(async () => {
    const { backend } = account
    backend.fault = undefined
    backend.rowCap = Number.POSITIVE_INFINITY
    await backend.database.query('truncate auth.users, sync_tombstones cascade')
    const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
    initInMemoryConfig()
    openForUser(user.id)
    getCustomInstructionService().initialize()
    connectSyncQueue({
      pushOne: (entity, id, changed) => enqueueChange(entity, id, 'upsert', changed),
      pushDelete: (entity, id) => enqueueChange(entity, id, 'delete'),
    })
    const client = createClient(backend.url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
    const now = () => Date.now() + account.clockOffset
    const engine = new SyncEngine({ remote: createSupabaseSyncRemote(client), userId: user.id, now })
    Object.assign(account, { client, userId: user.id, engine, clockOffset: 0 })
    await engine.runFullSync()
  })
  return Object.assign(account, {
    /** What another device does. */
    elsewhere: <Found>(sql: string) => account.backend.database.query<Found>(sql),
  })
}
