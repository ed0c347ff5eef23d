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
  const { keepAsMemo, saveNotepad } = await import('./notepad.ts')
  saveNotepad(storage, 'm', text)
  memos = (await keepAsMemo(storage, 'm', text, memos, { addMemo, updateMemo })) ?? memos
  return memos.slice(1).map(({ content }) => content)
}

test('a notepad is one note, which changes with it, also after the meeting was closed and opened again', async () => {
  expect(await leaveWith('Ask')).toEqual(['Ask'])
  expect(await leaveWith('Ask Kim ')).toEqual(['Ask Kim'])
  expect([addMemo.mock.calls.length, updateMemo.mock.calls.length]).toEqual([1, 1])
  expect(await leaveWith(' ')).toEqual([])
  expect(await leaveWith('New')).toEqual(['New'])
  updateMemo.mockResolvedValueOnce(success(null))
  expect(await leaveWith('Deleted elsewhere')).toEqual(['Deleted elsewhere'])
})

test('what was written shows until it is a note, and then what another device makes of it', async () => {
  const { findNotepadMemo, loadNotepad } = await import('./notepad.ts')
  addMemo.mockResolvedValueOnce({ success: false } as never)
  expect(await leaveWith('Ask')).toEqual([])
  expect(loadNotepad(storage, 'm')).toBe('Ask')
  await leaveWith('Ask')
  expect(loadNotepad(storage, 'm')).toBe('')
  expect(findNotepadMemo(storage, 'm', [memo('pad', 'Ask Lee')])?.content).toBe('Ask Lee')
})
