import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createClient } from '@supabase/supabase-js'
import { app } from 'electron'
import { startBackend } from '../outside/cloud/backend.ts'
import { SyncEngine } from '../src/main/cloud/sync-engine.ts'
import { createSupabaseSyncRemote } from '../src/main/cloud/sync-remote.ts'
import { closeCurrent, getDatabase, openForUser } from '../src/main/data/database.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import { readable, tell, timed } from './support/figures.ts'

const RECORDS = 10_000

const folder = mkdtempSync(join(tmpdir(), 'vyra-cloud-'))
initInMemoryConfig()
const backend = await startBackend()
try {
  const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
  const client = createClient(backend.url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
  const openComputer = (name: string) => {
    closeCurrent()
    app.setPath('userData', join(folder, name))
    openForUser(user.id)
    return new SyncEngine({ remote: createSupabaseSyncRemote(client), userId: user.id })
  }

  const first = openComputer('first')
  const insert = getDatabase().$client.prepare(
    "INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES (?, 'A sentence or two.', 1, 1, 1)",
  )
  getDatabase().$client.transaction(() => {
    for (let record = 0; record < RECORDS; record++) insert.run(randomUUID())
  })()
  const records = `${RECORDS.toLocaleString()} records`
  tell(`Cloud, first upload of ${records}`, readable(await timed(() => first.runFullSync())))
  const second = openComputer('second')
  tell(`Cloud, their download on the next computer`, readable(await timed(() => second.runFullSync())))
} finally {
  closeCurrent()
  await backend.stop()
  rmSync(folder, { recursive: true, force: true })
}
process.exit()
