import { expect, test, vi } from 'vitest'
import type { HistoryEntry, HistoryListPage } from '../../shared/records/types.ts'
import { applyRecordsFilter, recordDayKind } from './records-filter.ts'
import { RecordsListStore, type RecordsPort } from './records-list-store.ts'

const record = (number: number) => ({ id: `r${number}`, createdAt: number }) as HistoryEntry

/** A server with records 1 to `count`, the newest first. */
function server(count: number) {
  let records = Array.from({ length: count }, (_, index) => record(count - index))
  const port = {
    fetchPage: vi.fn(async (_source, page: number, pageSize: number) => {
      const entries = records.slice(page * pageSize, (page + 1) * pageSize)
      return { entries, total: records.length, page, pageSize } as HistoryListPage
    }),
    fetchById: vi.fn(async (id: string) => records.find((entry) => entry.id === id) ?? null),
  } satisfies RecordsPort
  return {
    port,
    store: new RecordsListStore(port, 10),
    delete(id: string) {
      records = records.filter((entry) => entry.id !== id)
    },
  }
}
const ids = (store: RecordsListStore) => store.getState().entries.map(({ createdAt }) => createdAt)

test('no record is skipped when one is deleted between two pages', async () => {
  const { store, delete: deleteOnServer } = server(25)
  await store.setSource({ kind: 'all' })
  deleteOnServer('r20')
  store.remove('r20')
  await store.loadMore()
  await store.loadMore()
  expect(ids(store)).toEqual([25, 24, 23, 22, 21, ...Array.from({ length: 19 }, (_, index) => 19 - index)])
})

test('a record that moved up into the last loaded page is fetched', async () => {
  const { store, delete: deleteOnServer } = server(11)
  await store.setSource({ kind: 'all' })
  deleteOnServer('r5')
  store.remove('r5')
  await vi.waitFor(() => expect(ids(store)).toEqual([11, 10, 9, 8, 7, 6, 4, 3, 2, 1]))
})

test("the next page never counts on from another source's", async () => {
  const { store } = server(50)
  await store.setSource({ kind: 'all' })
  await store.loadMore()
  await Promise.all([store.setSource({ kind: 'tag', tag: 'x' }), store.loadMore()])
  expect(store.getState()).toMatchObject({ loadedPages: 1, loadingMore: false })
  expect(ids(store).at(-1)).toBe(41)
})

test("a late answer never replaces the newer question's", async () => {
  const { port, store } = server(5)
  let answerOld = (_page: HistoryListPage | null) => {}
  port.fetchPage.mockImplementationOnce(() => new Promise((resolve) => (answerOld = resolve as typeof answerOld)))
  const old = store.setSource({ kind: 'search', query: 'old' })
  await store.setSource({ kind: 'all' })
  answerOld(null)
  await old
  expect(store.getState()).toMatchObject({ status: 'ready', total: 5 })
})

test('a record fetched by itself outlives reloads until it is forgotten', async () => {
  const { store } = server(30)
  await store.setSource({ kind: 'all' })
  const [found] = await Promise.all([store.ensureRecord('r3'), store.reload()])
  expect(found).toBe(true)
  expect(await store.ensureRecord('unknown')).toBe(false)
  await store.reload()
  expect(ids(store).at(-1)).toBe(3)
  store.forgetPinned()
  await store.reload()
  expect(ids(store)).not.toContain(3)
})

test('a record that was read again without a change stays the same object, whose row need not be drawn', async () => {
  const { port, store } = server(3)
  await store.setSource({ kind: 'all' })
  const before = store.getState().entries
  const entries = [{ ...record(4) }, { ...record(3), title: 'New' }, { ...record(2) }]
  port.fetchPage.mockResolvedValueOnce({ entries, total: 3 } as HistoryListPage)
  await store.reload()
  const after = store.getState().entries
  expect(after).toEqual(entries)
  expect(after.map((entry) => before.includes(entry))).toEqual([false, false, true])
})

test('a failed reload keeps the list; a failed first page says so', async () => {
  const { port, store } = server(5)
  await store.setSource({ kind: 'all' })
  port.fetchPage.mockRejectedValue(new Error('gone'))
  await store.reload()
  expect(store.getState()).toMatchObject({ status: 'ready', total: 5 })
  await store.setSource({ kind: 'tag', tag: 'x' })
  expect(store.getState()).toMatchObject({ status: 'error', entries: [] })
})

test.each([
  ['2026-03-10T23:30', '2026-03-11T00:20', 'yesterday'],
  ['2026-03-11T00:10', '2026-03-11T00:20', 'today'],
  ['2025-12-31T12:00', '2026-01-02T12:00', 'earlier'],
])('%s seen at %s is %s', (time, now, kind) => {
  expect(recordDayKind(Date.parse(time), Date.parse(now))).toBe(kind)
})

test.each([
  ['Gửi chị Hương.', 'huong'],
  ['회의 메모'.normalize('NFD'), '회의'],
])('the records of a tag are searched as all others: "%s" for "%s"', (originalText, query) => {
  const entry = { ...record(1), originalText }
  const filter = { tag: 'work', mode: 'all', favoritesOnly: false } as const
  expect(applyRecordsFilter([entry], { ...filter, query })).toEqual([entry])
  expect(applyRecordsFilter([entry], { ...filter, query: `${query} 없음` })).toEqual([])
})
