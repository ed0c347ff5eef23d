import { execFile } from 'node:child_process'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import Connection from 'better-sqlite3'
import { app } from 'electron'
import { expect, test } from 'vitest'
import { closeCurrent, getDatabase, openForUser, openLocal } from './database.ts'
import { importLocalModeData } from './local-mode-import.ts'
import { RECORD_TABLES } from './table-scripts.ts'
import { history } from './tables.ts'
import { dataFolderPerTest } from './test-folder.ts'

const folder = dataFolderPerTest()
const ROWS = 50

const count = (table: string) => getDatabase().$client.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number
const indexed = () =>
  getDatabase().$client.prepare('SELECT count(*) FROM history_fts WHERE history_fts MATCH ?').pluck().get('"entry"')

function addEntries(connection: Connection.Database) {
  const add = connection.prepare(
    "INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES (?, 'entry', 1, 1, 1)",
  )
  for (let id = 0; id < ROWS; id++) add.run(String(id))
}

/** Runs an operation on copies of the folder, each killed some statements later, until one comes to its end. */
async function killEverywhere(operation: string, check: () => void, step = 1): Promise<number> {
  closeCurrent()
  let kills = 0
  for (let next = 1; ; next += 4 * step) {
    const copies = [0, 1, 2, 3].map((more) => {
      const statements = next + more * step
      return { path: folder.path(`killed-after-${statements}`), statements }
    })
    const killed = await Promise.all(copies.map(({ path, statements }) => runKilled(path, operation, statements)))
    for (const { path } of copies) {
      app.setPath('userData', path)
      check()
      closeCurrent()
    }
    kills += killed.filter(Boolean).length
    if (killed.includes(false)) return kills
  }
}

function runKilled(path: string, operation: string, statements: number): Promise<boolean> {
  cpSync(folder.path('users'), `${path}/users`, { recursive: true })
  const program = fileURLToPath(new URL('./killed-operation.ts', import.meta.url))
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [program, path, operation, String(statements)], (failure, _output, errors) => {
      if (failure && failure.signal !== 'SIGKILL') reject(new Error(errors))
      else resolve(failure !== null)
    })
  })
}

test('opening an early database: the next start finds every entry and completes the rest', async () => {
  mkdirSync(folder.path('users', 'ann'))
  const early = new Connection(folder.path('users', 'ann', 'vyra.db'))
  early.exec(RECORD_TABLES)
  addEntries(early)
  early.close()
  const kills = await killEverywhere(
    'open',
    () => {
      openForUser('ann')
      expect([count('history'), count('history_fts'), indexed()]).toEqual([ROWS, ROWS, ROWS])
      expect(getDatabase().select().from(history).get()).toMatchObject({ title: null, isFavorite: false })
    },
    2,
  )
  expect(kills).toBeGreaterThan(7)
}, 120_000)

test('clearing the history: all of it is there or none', async () => {
  addEntries(getDatabase().$client)
  getDatabase().$client.exec(
    "INSERT INTO memo_tags (id, history_id, tag, created_at) SELECT id, id, 'x', 1 FROM history",
  )
  const outcomes = new Set<number>()
  const kills = await killEverywhere('clear', () => {
    openLocal()
    const left = count('history')
    outcomes.add(left)
    expect([count('memo_tags'), count('history_fts'), indexed()]).toEqual([left, left, left])
  })
  expect([...outcomes].sort()).toEqual([0, ROWS])
  expect(kills).toBeGreaterThan(5)
}, 120_000)

test('taking over the local entries: they are copied whole, and to one account', async () => {
  addEntries(getDatabase().$client)
  const kills = await killEverywhere('importLocal', () => {
    openForUser('ann')
    const taken = count('history')
    expect([0, ROWS]).toContain(taken)
    openForUser('bob')
    importLocalModeData()
    const takenByBob = count('history')
    openForUser('ann')
    importLocalModeData()
    expect([taken, takenByBob, count('history')]).toEqual(takenByBob ? [0, ROWS, 0] : [taken, 0, ROWS])
  })
  expect(kills).toBeGreaterThan(5)
}, 120_000)

test('importing a dictionary: all terms or none', async () => {
  writeFileSync(folder.path('users', 'terms.csv'), 'word\none\ntwo\nthree\nfour\nfive\n')
  const kills = await killEverywhere('importDictionary', () => {
    openLocal()
    expect([0, 5]).toContain(count('dictionary'))
  })
  expect(kills).toBe(5)
}, 120_000)
