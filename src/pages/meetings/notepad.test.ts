import { beforeEach, expect, test, vi } from 'vitest'
import type { MeetingMemo } from '../../shared/meetings/meetings.ts'

const memo = (id: string, content: string): MeetingMemo => ({
  id,
  content,
  sessionId: 'm',
  timestampMs: 0,
  createdAt: 0,
})
const success = <Data>(data: Data) => ({ success: true as const, data })
const stored = new Map<string, string>()
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
}
let memos: MeetingMemo[]
const addMemo = vi.fn(async ({ content }: { content: string }) => success(memo('pad', content)))
const updateMemo = vi.fn(async ({ memoId, content }: { memoId: string; content: string }) =>
  success(content ? memo(memoId, content) : null),
)

beforeEach(() => {
  stored.clear()
  vi.clearAllMocks()
  memos = [memo('live', 'taken while recording')]
})

async function leaveWith(text: string): Promise<string[]> {
  vi.stubGlobal('window', {})
  const { syncNotepadMemo } = await import('./notepad.ts')
  memos = (await syncNotepadMemo(storage, 'm', text, memos, { addMemo, updateMemo })) ?? memos
  return memos.slice(1).map(({ content }) => content)
}

test('a notepad is one note, which changes with it, also after the meeting was closed and opened again', async () => {
  expect(await leaveWith('Ask')).toEqual(['Ask'])
  expect(await leaveWith('Ask Kim ')).toEqual(['Ask Kim'])
  expect(await leaveWith('Ask Kim')).toEqual(['Ask Kim'])
  expect([addMemo.mock.calls.length, updateMemo.mock.calls.length]).toEqual([1, 1])
  expect(await leaveWith(' ')).toEqual([])
  expect(await leaveWith('New')).toEqual(['New'])
  updateMemo.mockResolvedValueOnce(success(null))
  expect(await leaveWith('Deleted elsewhere')).toEqual(['Deleted elsewhere'])
})

test('a notepad that is left as it was takes nothing back of what another device did', async () => {
  const { loadNotepad, saveNotepad } = await import('./notepad.ts')
  saveNotepad(storage, 'm', 'Ask')
  expect(await leaveWith('Ask')).toEqual(['Ask'])
  memos = [memo('live', ''), memo('pad', 'Ask Lee')]
  expect(await leaveWith('Ask')).toEqual(['Ask Lee'])
  expect(loadNotepad(storage, 'm', memos)).toBe('Ask Lee')
  expect(await leaveWith('Ask Lee')).toEqual(['Ask Lee'])
  memos = [memo('live', '')]
  expect(await leaveWith('Ask Lee')).toEqual([])
  expect([addMemo.mock.calls.length, updateMemo.mock.calls.length]).toEqual([1, 0])
})

test('what was written here joins what another device made of the note meanwhile', async () => {
  const { loadNotepad, saveNotepad } = await import('./notepad.ts')
  expect(await leaveWith('Budget\nCall Bob')).toEqual(['Budget\nCall Bob'])
  memos = [memo('live', ''), memo('pad', 'Budget 2027\nCall Bob')]
  saveNotepad(storage, 'm', 'Budget\nCall Bob and Ann')
  const joined = 'Budget 2027\nCall Bob and Ann'
  expect(await leaveWith('Budget\nCall Bob and Ann')).toEqual([joined])
  expect(loadNotepad(storage, 'm', memos)).toBe(joined)
})
