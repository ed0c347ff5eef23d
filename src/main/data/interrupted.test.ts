import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import Connection from 'better-sqlite3'
import { app } from 'electron'
import { expect, test, vi } from 'vitest'
import { importDictionary } from '../dictionary/dictionary-files.ts'
import { deleteHistoryLocally } from '../records/history-deletion.ts'
import { closeCurrent, getDatabase, openForUser, openLocal } from './database.ts'
import { importLocalModeData } from './local-mode-import.ts'
import { RECORD_TABLES } from './table-scripts.ts'
import { history } from './tables.ts'
import { dataFolderPerTest } from './test-folder.ts'

const folder = dataFolderPerTest()
const ROWS = 10

const count = (table: string) => getDatabase().$client.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number
const indexed = () =>
  getDatabase().$client.prepare('SELECT count(*) FROM history_fts WHERE history_fts MATCH ?').pluck().get('"entry"')

function addEntries(connection: Connection.Database) {
  const add = connection.prepare(
    "INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES (?, 'entry', 1, 1, 1)",
  )
  for (let id = 0; id < ROWS; id++) add.run(String(id))
}

const addTags = () =>
  getDatabase().$client.exec(
    "INSERT INTO memo_tags (id, history_id, tag, created_at) SELECT id, id, 'x', 1 FROM history",
  )

/**
 * Checks what a process that is killed would leave behind: before each statement of an operation
 * and at its end. That is what the files hold at that moment; the index of the log is made anew from the log.
 */
async function interruptEverywhere(operation: () => unknown, check: () => unknown): Promise<number> {
  const moments: string[] = []
  const capture = () => {
    const moment = folder.path(`moment-${moments.length}`)
    cpSync(folder.path('users'), `${moment}/users`, { recursive: true, filter: (path) => !path.endsWith('-shm') })
    moments.push(moment)
  }
  const statements = Object.getPrototypeOf(getDatabase().$client.prepare('SELECT 1'))
  const spies = [captureBefore(Connection.prototype, 'exec'), captureBefore(statements, 'run')]
  try {
    await operation()
  } finally {
    for (const spy of spies) spy.mockRestore()
  }
  capture()
  for (const moment of moments) {
    closeCurrent()
    app.setPath('userData', moment)
    await check()
  }
  return moments.length

  function captureBefore(target: object, method: string) {
    const calls = target as Record<string, (...values: unknown[]) => unknown>
    const original = calls[method]
    return vi.spyOn(calls, method).mockImplementation(function (this: unknown, ...values) {
      capture()
      return original?.apply(this, values)
    })
  }
}

test('opening an early database: the next start finds every entry and completes the rest', async () => {
  mkdirSync(folder.path('users', 'ann'))
  const early = new Connection(folder.path('users', 'ann', 'vyra.db'))
  early.exec(RECORD_TABLES)
  addEntries(early)
  early.close()
  const moments = await interruptEverywhere(
    () => openForUser('ann'),
    () => {
      openForUser('ann')
      expect([count('history'), count('history_fts'), indexed()]).toEqual([ROWS, ROWS, ROWS])
      expect(getDatabase().select().from(history).get()).toMatchObject({ title: null, isFavorite: false })
    },
  )
  expect(moments).toBeGreaterThan(15)
})

test('clearing the history: all of it is there or none', async () => {
  addEntries(getDatabase().$client)
  addTags()
  const outcomes = new Set<number>()
  const moments = await interruptEverywhere(
    () => deleteHistoryLocally('all'),
    () => {
      openLocal()
      const left = count('history')
      outcomes.add(left)
      expect([count('memo_tags'), count('history_fts'), indexed()]).toEqual([left, left, left])
    },
  )
  expect([...outcomes]).toEqual([ROWS, 0])
  expect(moments).toBeGreaterThan(7)
})

test('taking over the local entries: one account gets them all, at once or at its next sign-in', async () => {
  addEntries(getDatabase().$client)
  addTags()
  openForUser('ann')
  const outcomes = new Set<string>()
  const moments = await interruptEverywhere(importLocalModeData, async () => {
    openForUser('ann')
    const isBegun = count('history') > 0
    openForUser('bob')
    await importLocalModeData()
    const takenByBob = count('history')
    openForUser('ann')
    await importLocalModeData()
    expect(count('memo_tags')).toBe(count('history'))
    outcomes.add([isBegun, takenByBob, count('history')].join())
  })
  // Not begun: the next account may take them. Claimed: they wait for this one. Begun or done.
  expect([...outcomes]).toEqual([`false,${ROWS},0`, `false,0,${ROWS}`, `true,0,${ROWS}`])
  expect(moments).toBeGreaterThan(7)
})

test('importing a dictionary: all terms or none', async () => {
  writeFileSync(folder.path('terms.csv'), 'word\none\ntwo\nthree\nfour\nfive\n')
  const outcomes = new Set<number>()
  const moments = await interruptEverywhere(
    () => importDictionary({ filePath: folder.path('terms.csv'), format: 'csv' }),
    () => {
      openLocal()
      outcomes.add(count('dictionary'))
    },
  )
  expect([...outcomes]).toEqual([0, 5])
  expect(moments).toBeGreaterThan(6)
})
