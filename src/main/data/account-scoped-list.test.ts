import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { AccountScopedList, type ListItem, shellStoreCollectionFactory } from './account-scoped-list.ts'
import { dataFolderPerTest } from './test-folder.ts'

const folder = dataFolderPerTest()

const preset = { id: 'p', isBuiltin: true }
const own = { id: 'u', isBuiltin: false }
const listOf = (legacy?: ListItem[]) =>
  new AccountScopedList({ name: 'notes', factory: shellStoreCollectionFactory, readLegacy: () => legacy })

test('what was made before signing in goes to the first account that opens the list', () => {
  const list = listOf([preset, own])
  expect(() => list.save([])).toThrow('notes: account scope is not open')
  expect(list.open('_local')).toEqual([preset, own])
  expect(list.open('ann')).toEqual([own])
  expect(list.open('bob')).toBeUndefined()
  list.save([preset])

  const later = listOf([{ id: 'changed', isBuiltin: false }])
  expect([later.open('_local'), later.open('ann'), later.open('bob')]).toEqual([[preset, own], [own], [preset]])
})

test('what is made after that while signed out stays there, and what an account deletes never comes back', () => {
  const list = listOf()
  list.open('_local')
  list.save([own])
  list.open('ann')
  list.save([])
  list.open('_local')
  list.save([own, { id: 'later', isBuiltin: false }])
  expect([list.open('bob'), list.open('ann'), list.open('_local')?.length]).toEqual([undefined, [], 2])
})

test('a list that can’t be opened never takes another’s place, and a damaged one is kept aside', () => {
  const list = listOf()
  list.open('ann')
  list.save([own])
  expect(() => list.open('../bob')).toThrow('Invalid account scope id: "../bob"')
  expect(list.scopeId).toBe('ann')

  writeFileSync(folder.path('users', 'ann', 'notes.json'), JSON.stringify({ items: [null, own] }))
  expect(listOf().open('ann')).toEqual([own])
  writeFileSync(folder.path('users', 'ann', 'notes.json'), '{"items": [{"id"')
  expect(listOf().open('ann')).toBeUndefined()
  expect(readFileSync(folder.path('users', '_local', 'notes.json'), 'utf8')).toContain('"claimedBy": "ann"')
})
