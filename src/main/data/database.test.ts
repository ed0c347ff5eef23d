import { once } from 'node:events'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import Connection from 'better-sqlite3'
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core'
import { expect, test, vi } from 'vitest'
import { currentAccountScope, onAccountScopeChanged } from './account-scope.ts'
import {
  closeCurrent,
  getCurrentUserId,
  getDatabase,
  isDatabaseOpen,
  onDatabaseSetAside,
  openForUser,
  openLocal,
} from './database.ts'
import { RECORD_TABLES } from './table-scripts.ts'
import * as tables from './tables.ts'
import { dataFolderPerTest } from './test-folder.ts'

const folder = dataFolderPerTest()

test('the file holds what the queries expect: columns, defaults and keys', () => {
  const { $client } = getDatabase()
  for (const table of Object.values(tables) as SQLiteTable[]) {
    const { name, columns, primaryKeys } = getTableConfig(table)
    const stored = $client.pragma(`table_info(${name})`) as Record<string, unknown>[]
    const described = columns.map((column) => ({
      name: column.name,
      type: column.getSQLType().toUpperCase(),
      notnull: Number(column.notNull && !column.primary),
      dflt_value: storedDefault(column.default),
      pk: column.primary ? 1 : 1 + (primaryKeys[0]?.columns.indexOf(column as never) ?? -1),
    }))
    const byName = (one: object, other: object) => (nameOf(one) < nameOf(other) ? -1 : 1)
    const comparable = stored.map(({ cid: _, notnull, pk, ...rest }) => ({
      ...rest,
      pk,
      notnull: pk && primaryKeys.length === 0 ? 0 : notnull,
    }))
    expect(comparable.sort(byName), name).toEqual(described.sort(byName))
  }

  function nameOf(value: object): string {
    return String((value as { name?: unknown }).name)
  }

  function storedDefault(value: unknown): string | null {
    if (value === undefined) return null
    return typeof value === 'string' ? `'${value}'` : String(Number(value))
  }
})

test('a database of an early version keeps its rows and gains what it lacks', () => {
  mkdirSync(folder.path('users', 'ann'), { recursive: true })
  const old = new Connection(folder.path('users', 'ann', 'vyra.db'))
  old.exec(RECORD_TABLES)
  old.exec(`INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES ('1', 'abc', 2, 3, 4);
    UPDATE stats SET total_words = 7, last_updated = 5`)
  old.close()

  expect(openForUser('ann').created).toBe(false)
  expect(getDatabase().select().from(tables.history).get()).toMatchObject({ id: '1', title: null, isFavorite: false })
  expect(getDatabase().select().from(tables.stats).get()).toMatchObject({ totalWords: 7, lastUpdated: 5 })
  const indexed = getDatabase().$client.prepare('SELECT row_id, search_text FROM history_fts').all()
  expect(indexed).toEqual([{ row_id: '1', search_text: '\nabc\n\n' }])
})

test('an account whose database can’t be opened leaves the previous one open and current', () => {
  openForUser('ann')
  const heard = vi.fn()
  const end = onAccountScopeChanged(heard)
  mkdirSync(folder.path('users', 'bob', 'vyra.db'), { recursive: true })
  expect(() => openForUser('bob')).toThrow(/^Failed to open user DB: /)
  expect([getCurrentUserId(), currentAccountScope()]).toEqual(['ann', 'ann'])
  expect(getDatabase().select().from(tables.history).all()).toEqual([])

  for (const id of ['', '../ann', 'a/b', 'a\\b', '..']) expect(() => openForUser(id)).toThrow()
  expect(readdirSync(folder.path('users')).sort()).toEqual(['_local', 'ann', 'bob'])
  expect(heard).not.toHaveBeenCalled()
  end()
})

const addRecord = (id: string) =>
  getDatabase()
    .insert(tables.history)
    .values({ id, originalText: `the text of ${id}`, duration: 1, createdAt: 1, updatedAt: 1 })
    .run()

test('a damaged database is set aside, and a fresh one takes its place', () => {
  openForUser('ann')
  addRecord('old')
  closeCurrent()
  const path = folder.path('users', 'ann', 'vyra.db')
  const bytes = readFileSync(path)
  writeFileSync(path, bytes.fill('no page of a database ', 0, 50_000))

  const told = vi.fn()
  onDatabaseSetAside(told)
  openForUser('ann')
  expect(told).toHaveBeenCalledOnce()
  const [aside] = told.mock.calls[0] as [string]
  expect(readFileSync(aside)).toHaveLength(bytes.length)
  addRecord('new')
  closeCurrent()
  openForUser('ann')
  expect(getDatabase().select().from(tables.history).all()).toHaveLength(1)
  expect(told).toHaveBeenCalledOnce()
})

test('a database that a backup program has locked is waited for', async () => {
  openForUser('ann')
  openForUser('bob')
  const { promise, resolve } = Promise.withResolvers<void>()
  const backup = new Worker(
    `const { parentPort, workerData } = require('node:worker_threads')
    const connection = require('better-sqlite3')(workerData)
    connection.exec('BEGIN EXCLUSIVE')
    parentPort.postMessage('locked')
    setTimeout(() => connection.exec('COMMIT'), 500)`,
    { eval: true, workerData: folder.path('users', 'ann', 'vyra.db') },
  )
  const ended = once(backup, 'exit')
  backup.once('message', () => resolve())
  await promise
  openForUser('ann')
  expect(getCurrentUserId()).toBe('ann')
  await ended
})

test('a switch is told once, to everyone, and closing tells nothing', () => {
  openLocal()
  const heard = vi.fn()
  const ends = [
    onAccountScopeChanged(() => {
      throw new Error('broken')
    }),
    onAccountScopeChanged(heard),
  ]
  openForUser('ann')
  expect(openForUser('ann').created).toBe(false)
  closeCurrent()
  expect([isDatabaseOpen(), getCurrentUserId(), currentAccountScope()]).toEqual([false, null, 'ann'])
  expect(() => getDatabase()).toThrow('Database not initialized. Sign in first (openForUser).')
  openLocal()
  expect(heard.mock.calls).toEqual([['ann'], ['_local']])
  for (const end of ends) end()
})

test('the database of early versions is put aside whole, its log included', () => {
  const running = new Connection(folder.path('running.db'))
  running.pragma('journal_mode = WAL')
  running.exec('CREATE TABLE notes (text); INSERT INTO notes VALUES (1)')
  // As a crash leaves it: the commits are in the log alone.
  for (const end of ['', '-wal']) copyFileSync(folder.path(`running.db${end}`), folder.path(`vyra-zared.db${end}`))
  running.close()

  openForUser('ann')
  const names = readdirSync(folder.path())
  expect(names.filter((name) => name.startsWith('vyra-zared.db'))).toEqual([])
  const archive = names.find((name) => /^vyra-zared\.legacy-[\d-]{10}_[\d-]{12}\.db$/.test(name)) ?? 'none'
  const archived = new Connection(folder.path(archive), { fileMustExist: true })
  expect(archived.prepare('SELECT count(*) FROM notes').pluck().get()).toBe(1)
  archived.close()
})
