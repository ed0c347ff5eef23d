import { writeFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeCurrent, getDatabase, getUserDbPath, openForUser, openLocal } from './database.ts'
import { importLocalModeData } from './local-mode-import.ts'
import { connectSyncQueue } from './sync-queue.ts'
import { dataFolderPerTest } from './test-folder.ts'

dataFolderPerTest()

const client = () => getDatabase().$client
const ids = () => client().prepare('SELECT id FROM history ORDER BY id').pluck().all()
const add = (id: string) =>
  client().exec(
    `INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES ('${id}', 'x', 1, 1, 1)`,
  )

test('the first account takes the local rows once, and no other account does', async () => {
  add('1')
  client().exec(`ALTER TABLE history DROP COLUMN is_favorite;
    INSERT INTO dictionary (id, word, created_at, updated_at) VALUES ('w', 'API', 1, 1)`)
  expect(await importLocalModeData()).toBeUndefined()

  openForUser('ann')
  client().exec(`INSERT INTO dictionary (id, word, created_at, updated_at) VALUES ('own', 'API', 1, 1)`)
  expect(await importLocalModeData()).toEqual({
    imported: 1,
    tables: { history: 1, dictionary: 0, memo_tags: 0, meeting_sessions: 0, meeting_memos: 0, meeting_documents: 0 },
  })
  expect(await importLocalModeData()).toBeUndefined()
  expect(client().prepare('SELECT is_favorite FROM history').pluck().all()).toEqual([0])

  openForUser('bob')
  expect(await importLocalModeData()).toBeUndefined()
  expect(ids()).toEqual([])
  openLocal()
  expect(ids()).toEqual(['1'])
})

test('what is made while signed out joins the account that was left, when it comes back', async () => {
  const queued: string[] = []
  connectSyncQueue({ pushOne: (entity, id) => queued.push(`${entity} ${id}`), pushDelete() {} })
  const visit = async (userId: string) => {
    openForUser(userId)
    const imported = (await importLocalModeData())?.imported ?? 0
    const found = ids()
    openLocal()
    return [imported, found]
  }
  add('before')
  expect(await visit('ann')).toEqual([1, ['before']])
  add('after ann')
  client().exec("INSERT INTO memo_tags VALUES ('t', 'after ann', 'work', 1)")
  expect(await visit('bob')).toEqual([0, []])
  add('after bob')
  openForUser('ann')
  client().exec("DELETE FROM history WHERE id = 'before'")
  openLocal()
  expect(await visit('ann')).toEqual([2, ['after ann']])
  expect(await visit('bob')).toEqual([1, ['after bob']])
  expect(await visit('ann')).toEqual([0, ['after ann']])
  expect(queued).toEqual(['history before', 'history after ann', 'memo_tags after ann|work', 'history after bob'])
})

test('nor does an earlier version leave them to the account that was the first', async () => {
  openForUser('ann')
  await importLocalModeData()
  openLocal()
  client().exec("INSERT INTO sync_state VALUES ('lastAccount', 'bob', 1)")
  add('of bob')
  openForUser('ann')
  expect(await importLocalModeData()).toBeUndefined()
  openForUser('bob')
  expect((await importLocalModeData())?.imported).toBe(1)
})

test('a copy that fails is made at the next sign-in, and into no other account', async () => {
  add('1')
  openForUser('ann')
  client().exec("CREATE TRIGGER full BEFORE INSERT ON history BEGIN SELECT RAISE(ROLLBACK, 'disk full'); END")
  await expect(importLocalModeData()).rejects.toThrow('disk full')
  openForUser('bob')
  expect(await importLocalModeData()).toBeUndefined()
  openForUser('ann')
  client().exec('DROP TRIGGER full')
  expect((await importLocalModeData())?.imported).toBe(1)
})

test('an account whose database was damaged gets them again', async () => {
  add('1')
  openForUser('ann')
  await importLocalModeData()
  openLocal()
  writeFileSync(getUserDbPath('ann'), 'damaged')
  openForUser('ann')
  expect((await importLocalModeData())?.imported).toBe(1)
})

test('years of records are copied in small steps, the newest first, and a copy that is cut off goes on next time', async () => {
  client().exec(`INSERT INTO history (id, original_text, duration, created_at, updated_at)
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000)
    SELECT i, 'the record with the number ' || i * 7919, 1, i, 1 FROM n`)
  openForUser('ann')
  // A row takes as long on every machine.
  let time = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 0.04))
  onTestFinished(() => clock.mockRestore())
  const firstRun = importLocalModeData()
  let turns = 0
  while (ids().length < 1000) {
    turns += 1
    await new Promise((resolve) => setImmediate(resolve))
  }
  expect(turns).toBeGreaterThan(1)
  expect(client().prepare('SELECT min(created_at) FROM history').pluck().get()).toBeGreaterThan(2000)
  client().exec("DELETE FROM history WHERE id = '4000'")
  closeCurrent()
  await expect(firstRun).rejects.toThrow('not open')

  openForUser('bob')
  expect(await importLocalModeData()).toBeUndefined()
  openForUser('ann')
  const before = ids().length
  expect(before).toBeLessThan(3999)
  expect((await importLocalModeData())?.imported).toBe(3999 - before)
})
