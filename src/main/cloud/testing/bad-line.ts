import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createClient } from '@supabase/supabase-js'
import { app } from 'electron'
import { startBackend } from '../../../../outside/cloud/backend.ts'
import { closeCurrent, getDatabase, openForUser } from '../../data/database.ts'
import { SyncEngine } from '../sync-engine.ts'
import { createSupabaseSyncRemote } from '../sync-remote.ts'

interface BadLine {
  records: number
  /** How many requests get through before one is cut. */
  cutEvery: number
}

/** How many full runs it takes to send years of records from one computer, and to receive them on the next. */
export async function countRunsOverBadLine({ records, cutEvery }: BadLine): Promise<{ up: number; down: number }> {
  const backend = await startBackend()
  const folder = mkdtempSync(join(tmpdir(), 'vyra-line-'))
  try {
    const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
    const client = createClient(backend.url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
    const openComputer = (name: string) => {
      closeCurrent()
      app.setPath('userData', join(folder, name))
      openForUser(user.id)
      return new SyncEngine({ remote: createSupabaseSyncRemote(client), userId: user.id })
    }
    const countUntilDone = async (engine: SyncEngine, isDone: () => Promise<boolean>) => {
      for (let run = 1; ; run++) {
        await engine.runFullSync().catch(() => {})
        if (await isDone()) return run
      }
    }

    const first = openComputer('first')
    getDatabase().$client.exec(`INSERT INTO history (id, original_text, duration, created_at, updated_at)
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${records})
      SELECT printf('00000000-0000-4000-8000-%012d', i), 'the record with the number ' || i, 1, i, i FROM n`)
    let requests = 0
    backend.fault = () => {
      requests++
      return requests % cutEvery === 0 ? { cut: requests % (2 * cutEvery) === 0 ? 'before' : 'after' } : undefined
    }
    const up = await countUntilDone(first, async () => {
      const [sent] = await backend.database.query<{ count: number }>('select count(*)::integer as count from history')
      return sent?.count === records
    })
    const down = await countUntilDone(openComputer('second'), async () => {
      return getDatabase().$client.prepare('SELECT count(*) FROM history').pluck().get() === records
    })
    return { up, down }
  } finally {
    closeCurrent()
    await backend.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}
