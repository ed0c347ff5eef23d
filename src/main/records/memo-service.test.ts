import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test, vi } from 'vitest'
import { request } from '../../../desktop-stand-in/steering.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { history } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { sanitizeMemoExportTag } from './memo-export.ts'
import { getMemoService } from './memo-service.ts'
import { registerMemoHandlers } from './requests.ts'

const folder = dataFolderPerTest()
const service = getMemoService()
const add = (id: string, time: string, more = {}) => {
  const createdAt = new Date(time).getTime()
  getDatabase()
    .insert(history)
    .values({ id, originalText: id, duration: 2.5, createdAt, updatedAt: 1, ...more })
    .run()
}

test('a tag is the same however it is typed', async () => {
  registerMemoHandlers()
  const pushed = vi.spyOn(syncQueue, 'pushOne')
  const answer = async (verb: string, historyId: string, tag: string) =>
    ((await request(`memo:${verb}`, { historyId, tag })).error ?? {}) as { code?: number; message?: string }
  add('a', '2024-01-01')
  expect(await answer('addTag', 'a', ' Big \t PLAN ')).toEqual({})
  expect(await answer('addTag', 'a', 'big plan')).toEqual({
    code: 730,
    message: 'Tag "big plan" already exists for history a',
  })
  expect(await answer('addTag', 'gone', 'big plan')).toEqual({})
  for (const tag of [' ', '👍'.repeat(81)]) {
    expect(await answer('addTag', 'a', tag)).toMatchObject({ code: 703, message: 'Failed to add tag' })
  }
  expect(await answer('addTag', 'a', '👍'.repeat(80))).toEqual({})
  expect(service.getAllTags()[0]).toEqual({ tag: 'big plan', count: 2 })
  expect(service.searchByTag({ tag: 'BIG plan', page: 0, pageSize: 5 })).toMatchObject({
    total: 1,
    entries: [{ id: 'a' }],
  })
  expect(await answer('removeTag', 'a', 'Big Plan')).toEqual({})
  expect(await answer('removeTag', 'a', 'Big Plan')).toMatchObject({ code: 731 })
  expect(pushed.mock.calls[0]).toEqual(['memo_tags', 'a|big plan'])
})

test('exports by tag and day', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-06T10:00:00') })
  const read = (request = {}) => readFileSync(service.exportMarkdown(request), 'utf8')
  expect(read()).toBe('# Zared Memo Export — 2024-05-06\n\nNo memo entries found.')
  add('early', '2024-05-01T09:05:00', { title: ' T ' })
  add('noon', '2024-05-02T12:30:00', { polishedText: 'Noon', duration: 0.4 })
  add('failed', '2024-05-03', { originalText: '' })
  service.addTag('early', 'work/plan')
  expect(read()).toBe(`# Zared Memo Export — 2024-05-06

## Untagged

### 2024-05-02

- **오후 12:30** (0s): Noon

## #work/plan

### 2024-05-01

- **오전 09:05** (3s): [T] early
`)
  expect(read({ search: 'noon' })).not.toContain('early')
  const path = service.exportMarkdown({ tag: 'Work/Plan', mode: 'dictation' })
  expect(path).toBe(folder.path('exports', `memo_work_plan_${Date.now()}.md`))
  expect(basename(service.exportMarkdown({ tag: '../..' }))).toBe(`memo_${Date.now()}.md`)
  expect(sanitizeMemoExportTag(`${'a'.repeat(63)}.b`)).toBe('a'.repeat(63))
  vi.useRealTimers()
})
