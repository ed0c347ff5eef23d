import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import type { SaveOutcome } from '../answers.ts'
import { MeetingDocumentsStore } from './documents-store.ts'

const document = (id: string, content: string) => ({ id, content }) as MeetingDocument

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

function openStore(...documents: MeetingDocument[]) {
  const outcome: { next: SaveOutcome } = { next: { ok: true } }
  const drafts = new Map<string, string>()
  const port = {
    saveContent: vi.fn(async (_id: string, _text: string) => outcome.next),
    remove: vi.fn(async () => outcome.next),
  }
  const storage = {
    getItem: (key: string) => drafts.get(key) ?? null,
    setItem: (key: string, text: string) => void drafts.set(key, text),
    removeItem: (key: string) => void drafts.delete(key),
  }
  const open = (given: MeetingDocument[]) => new MeetingDocumentsStore(given, port, 500, storage)
  const saved = () => port.saveContent.mock.calls.map(([, text]) => text)
  return { store: open(documents), open, port, outcome, drafts, saved }
}
const textOf = (store: MeetingDocumentsStore, id: string) =>
  store.getState().documents.find((document) => document.id === id)?.content

test('each document is saved once for each pause in typing, and not when nothing changed', async () => {
  const { store, saved } = openStore(document('a', ''), document('b', 'old'))
  store.editContent('a', 'x')
  await vi.advanceTimersByTimeAsync(300)
  store.editContent('a', 'xy')
  store.editContent('b', 'new')
  store.editContent('b', 'old')
  await vi.advanceTimersByTimeAsync(499)
  expect(saved()).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(saved()).toEqual(['xy'])
})

test('text whose save failed is kept, saved when it is left, and found by the next visit', async () => {
  const { store, open, port, outcome, drafts, saved } = openStore(document('a', 'old'))
  outcome.next = { ok: false, error: { code: 703, message: 'full' } }
  store.editContent('a', 'mine')
  await vi.advanceTimersByTimeAsync(500)
  expect(store.getState().error?.message).toBe('full')
  await store.flushAll()
  expect(saved()).toEqual(['mine', 'mine'])

  const next = open([document('a', 'from elsewhere')])
  expect(textOf(next, 'a')).toBe('mine')
  outcome.next = { ok: true }
  await vi.advanceTimersByTimeAsync(500)
  expect(port.saveContent.mock.lastCall).toEqual(['a', 'mine'])
  expect(drafts.size).toBe(0)
})

test('a deletion that fails leaves the text to be saved', async () => {
  const { store, outcome, saved } = openStore(document('a', 'old'))
  store.editContent('a', 'mine')
  outcome.next = { ok: false, error: { code: 703, message: 'locked' } }
  expect(await store.remove('a')).toEqual({ status: 'failed', error: { code: 703, message: 'locked' } })
  outcome.next = { ok: true }
  await vi.advanceTimersByTimeAsync(500)
  expect(saved()).toEqual(['mine'])
  expect((await store.remove('a')).status).toBe('saved')
  expect(store.getState().documents).toEqual([])
})

test('a tick is saved at once with what was typed, and taken back alone when that fails', async () => {
  const { store, outcome, saved } = openStore(document('a', '- [ ] call\r\n  * [x]   write\r'))
  expect((await store.toggleActionItem('a', 1, true)).status).toBe('skipped')
  expect((await store.toggleActionItem('a', 1, false)).status).toBe('saved')
  expect(saved()).toEqual(['- [ ] call\r\n  * [ ]   write\r'])
  outcome.next = { ok: false, error: { code: 703, message: 'full' } }
  await store.toggleActionItem('a', 0, true)
  expect(textOf(store, 'a')).toBe('- [ ] call\r\n  * [ ]   write\r')
})

test('a sync brings other texts, but not over what is being typed', async () => {
  const { store, port } = openStore(document('a', 'old'), document('b', 'old'), document('gone', ''))
  store.editContent('a', 'mine')
  store.adopt([document('new', 'n'), document('a', 'theirs'), document('b', 'theirs')])
  expect(store.getState().documents.map(({ id, content }) => [id, content])).toEqual([
    ['new', 'n'],
    ['a', 'mine'],
    ['b', 'theirs'],
  ])
  await store.flush('a')
  expect(port.saveContent.mock.lastCall).toEqual(['a', 'mine'])
})
