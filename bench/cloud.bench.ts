import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createClient } from '@supabase/supabase-js'
import { app } from 'electron'
import { startBackend } from '../outside/cloud/backend.ts'
import { enqueueChange } from '../src/main/cloud/outbox.ts'
import { SyncEngine } from '../src/main/cloud/sync-engine.ts'
import { createSupabaseSyncRemote } from '../src/main/cloud/sync-remote.ts'
import { countRunsOverBadLine } from '../src/main/cloud/testing/bad-line.ts'
import { tryManyCopies } from '../src/main/cloud/testing/many-copies.ts'
import { recordBesideRestarts } from '../src/main/cloud/testing/meetings-beside.ts'
import { closeCurrent, getDatabase, openForUser } from '../src/main/data/database.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import { report } from './support/figures.ts'

const RECORDS = 10_000
const HEARTBEATS_AN_HOUR = 12
const TRIALS = 5
const STEPS = 120
const MEETINGS = 5

const folder = mkdtempSync(join(tmpdir(), 'vyra-cloud-'))
app.setPath('userData', folder)
initInMemoryConfig()
const backend = await startBackend()
try {
  const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
  openForUser(user.id)
  const client = createClient(backend.url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
  const engine = new SyncEngine({ remote: createSupabaseSyncRemote(client), userId: user.id })
  const measure = async (work: () => unknown) => {
    const startedAt = performance.now()
    await work()
    return performance.now() - startedAt
  }

  const insert = getDatabase().$client.prepare(
    "INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES (?, 'A sentence or two.', 1, 1, 1)",
  )
  getDatabase().$client.transaction(() => {
    for (let record = 0; record < RECORDS; record++) insert.run(randomUUID())
  })()
  report(`first reconcile and upload of ${RECORDS} records`, [await measure(() => engine.runFullSync())])
  closeCurrent()
  app.setPath('userData', join(folder, 'next'))
  openForUser(user.id)
  const next = new SyncEngine({ remote: createSupabaseSyncRemote(client), userId: user.id })
  report(`download of ${RECORDS} records on the next computer`, [await measure(() => next.runFullSync())])
  closeCurrent()
  app.setPath('userData', folder)
  openForUser(user.id)
  await engine.runFullSync()
  backend.requests.length = 0
  await engine.runFullSync()
  console.log(`requests of an idle hour: ${backend.requests.length * HEARTBEATS_AN_HOUR}`)

  const ids = Array.from({ length: RECORDS }, () => randomUUID())
  const queueing: number[] = []
  for (const id of ids) queueing.push(await measure(() => enqueueChange('history', id, 'upsert')))
  report('queueing a change', queueing)
} finally {
  closeCurrent()
  await backend.stop()
  rmSync(folder, { recursive: true, force: true })
}

const { up, down } = await countRunsOverBadLine({ records: RECORDS, cutEvery: 15 })
console.log(`${RECORDS} records with every 15th request cut: sent after ${up} run(s), received after ${down}`)

const losses = await recordBesideRestarts({ seed: Date.now() % 1_000_000, meetings: MEETINGS })
console.log(`${MEETINGS} meetings beside a copy that restarts: ${losses.length === 0 ? 'nothing lost' : losses}`)
if (losses.length > 0) process.exitCode = 1

for (let trial = 0; trial < TRIALS; trial++) {
  const seed = Date.now() % 1_000_000
  const losses = await tryManyCopies({ seed, copies: 3, steps: STEPS })
  console.log(
    `three copies with wrong clocks over a failing network, seed ${seed}: ${losses.length === 0 ? 'nothing lost' : losses}`,
  )
  if (losses.length > 0) process.exitCode = 1
}
