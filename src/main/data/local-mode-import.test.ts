import { expect, test } from 'vitest'
import { getDatabase, openForUser, openLocal } from './database.ts'
import { importLocalModeData } from './local-mode-import.ts'
import { dataFolderPerTest } from './test-folder.ts'

dataFolderPerTest()

const client = () => getDatabase().$client
const ids = () => client().prepare('SELECT id FROM history ORDER BY id').pluck().all()
const add = (id: string) =>
  client().exec(
    `INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES ('${id}', 'x', 1, 1, 1)`,
  )

test('the first account takes the local rows once, and no other account does', () => {
  add('1')
  client().exec(`ALTER TABLE history DROP COLUMN is_favorite;
    INSERT INTO dictionary (id, word, created_at, updated_at) VALUES ('w', 'API', 1, 1)`)
  expect(importLocalModeData()).toBeUndefined()

  openForUser('ann')
  client().exec(`INSERT INTO dictionary (id, word, created_at, updated_at) VALUES ('own', 'API', 1, 1)`)
  expect(importLocalModeData()).toEqual({
    imported: 1,
    tables: { history: 1, dictionary: 0, memo_tags: 0, meeting_sessions: 0, meeting_memos: 0, meeting_documents: 0 },
  })
  expect(importLocalModeData()).toBeUndefined()
  expect(client().prepare('SELECT is_favorite FROM history').pluck().all()).toEqual([0])

  openForUser('bob')
  expect(importLocalModeData()).toBeUndefined()
  expect(ids()).toEqual([])
  openLocal()
  expect(ids()).toEqual(['1'])
})

test('a copy that fails leaves nothing behind, the claim neither', () => {
  add('1')
  openForUser('ann')
  client().exec("CREATE TRIGGER full BEFORE INSERT ON history BEGIN SELECT RAISE(ROLLBACK, 'disk full'); END")
  expect(() => importLocalModeData()).toThrow('disk full')
  openForUser('bob')
  expect(importLocalModeData()?.imported).toBe(1)
  expect(ids()).toEqual(['1'])
})
