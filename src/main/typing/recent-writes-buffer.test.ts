import { expect, test } from 'vitest'
import { RecentWritesBuffer } from './recent-writes-buffer.ts'

test('a field that is suddenly empty was sent', () => {
  const buffer = new RecentWritesBuffer()
  const editor = { windowHandle: 1, appName: 'Chat', windowTitle: 'Room' }
  const observe = (field: string, text: string) => buffer.observe(field, text, editor, 0)?.text ?? null
  const steps = [
    ['a', 'hello'],
    ['a', ''],
    ['a', 'x'.repeat(1000)],
    ['b', ''],
    ['b', 'y'],
    ['b', ' '],
    ['b', 'z'.repeat(700)],
    ['b', 'z'],
  ] as const
  expect(steps.map(([field, text]) => observe(field, text))).toEqual([null, 'hello', ...Array(6).fill(null)])
  expect(buffer.listFor({ ...editor, windowHandle: 2, appName: ' chat' }, 0)).toHaveLength(1)
  expect(buffer.listFor({ ...editor, windowHandle: 2, windowTitle: 'Other' }, 0)).toEqual([])
  expect(buffer.listFor(editor, 1_800_001)).toEqual([])
})
