import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { recordingsDir } from '../audio/recording-store.ts'
import { closeCurrent, getDatabase, openForUser, openLocal } from '../data/database.ts'
import { importLocalModeData } from '../data/local-mode-import.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { finishRemovals, isAppRecordingPath } from './history-deletion.ts'
import { getHistoryService } from './history-service.ts'

const folder = dataFolderPerTest()
const service = getHistoryService()

function addRecorded(path: string): string {
  mkdirSync(recordingsDir(), { recursive: true })
  writeFileSync(path, 'sound')
  return service.create({ originalText: 'x', duration: 1, audioLocalPath: path }).id
}
const gone = (path: string) => vi.waitFor(() => expect(existsSync(path)).toBe(false))

test('recordings go with their entries, the user’s own files never', async () => {
  const [own, media] = [join(recordingsDir(), 'a.wav'), folder.path('lecture.mp4')]
  const pushed = vi.spyOn(syncQueue, 'pushDelete')
  const ids = [addRecorded(media), addRecorded(own)]
  getDatabase().$client.exec("INSERT INTO memo_tags (id, history_id, tag, created_at) VALUES ('t', 'nobody', 'x', 1)")
  expect(service.delete('nobody')).toBe(false)
  service.deleteAll()
  await gone(own)
  expect(existsSync(media)).toBe(true)
  expect(getDatabase().$client.prepare('SELECT count(*) FROM memo_tags').pluck().get()).toBe(0)
  expect(pushed.mock.calls.sort()).toEqual(ids.map((id) => ['history', id]).sort())
})

test('a recording from before the sign-in stays until the account deletes it', async () => {
  const path = join(recordingsDir(), 'a.wav')
  const id = addRecorded(path)
  openForUser('ann')
  await importLocalModeData()
  openLocal()
  service.delete(id)
  openForUser('ann')
  await new Promise((resolve) => setTimeout(resolve, 30))
  expect(existsSync(path)).toBe(true)
  service.delete(id)
  await gone(path)
})

test('a deleted text is in no file of the database any more', () => {
  const { id } = service.create({ originalText: 'the secret of the locksmith', duration: 1 })
  service.create({ originalText: 'something else', duration: 1 })
  service.delete(id)
  for (const end of ['', '-wal']) {
    const bytes = readFileSync(folder.path('users', '_local', `vyra.db${end}`))
    // The second is a piece that only the search index holds.
    for (const text of ['locksmith', 'ksm']) expect(bytes.includes(text), `${text} in ${end}`).toBe(false)
  }
})

test('a deletion goes all the way on a full disk', async () => {
  const path = join(recordingsDir(), 'a.wav')
  const id = addRecorded(path)
  vi.spyOn(getDatabase().$client, 'pragma').mockImplementation(() => {
    throw new Error('database or disk is full')
  })
  expect(service.delete(id)).toBe(true)
  await gone(path)
})

test('a recording that could not be removed goes at the next start', async () => {
  const path = join(recordingsDir(), 'a.wav')
  const id = addRecorded(path)
  // A folder in the file's place holds its removal up, as a program that reads the file does on Windows.
  rmSync(path)
  mkdirSync(path)
  service.delete(id)
  await new Promise((resolve) => setTimeout(resolve, 30))
  rmdirSync(path)
  writeFileSync(path, 'sound')
  closeCurrent()
  openLocal()
  finishRemovals()
  await gone(path)
  const rest = () =>
    getDatabase().$client.prepare("SELECT value FROM sync_state WHERE value LIKE '%.wav'").pluck().all()
  await vi.waitFor(() => expect(rest()).toEqual([]))
})

test('only what lies inside the recordings folder is the program’s', () => {
  const inside = (path: unknown) => isAppRecordingPath(path as string, '/data/recordings')
  expect(['/data/recordings/a.wav', '/data/recordings/b/../c.wav'].map(inside)).toEqual([true, true])
  const others = [
    '/data/recordings',
    '/data/recordings/',
    '/data/recordings/../a.wav',
    '/data/recordings2/a',
    ' ',
    null,
    5,
  ]
  expect(others.filter(inside)).toEqual([])
})
