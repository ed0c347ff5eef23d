import { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import type { HookKeyEvent } from '../system/desktop-input.ts'
import { onPlainEscape, pressEscape } from './plain-escape.ts'

const hook = vi.hoisted(() => ({ keydown: (_event: HookKeyEvent) => {}, keyup: (_event: HookKeyEvent) => {} }))
vi.mock('../system/global-input-hook.ts', async (load) => ({
  ...(await load<object>()),
  onGlobalInput(name: keyof typeof hook, listener: typeof hook.keydown) {
    hook[name] = listener
    return () => {}
  },
}))

test('an Escape is for one alone, by whatever ways it is heard, and else for the page', () => {
  vi.useFakeTimers()
  const open = new Set(['picker', 'dictation'])
  for (const owner of ['dictation', 'picker'] as const) onPlainEscape(owner, () => open.delete(owner))
  const { webContents } = new BrowserWindow()
  const ways = {
    hook: () => hook.keydown({ keycode: 1 } as HookKeyEvent),
    shortcut: () => pressEscape('shortcut'),
    window(isAutoRepeat = false) {
      const preventDefault = vi.fn()
      webContents.emit('before-input-event', { preventDefault }, { type: 'keyDown', key: 'Escape', isAutoRepeat })
      return preventDefault.mock.calls.length > 0
    },
  }
  ways.shortcut()
  ways.hook()
  vi.advanceTimersByTime(1000)
  ways.hook()
  expect(ways.window(true)).toBe(true)
  expect([...open]).toEqual(['dictation'])
  // The next press comes at once.
  hook.keyup({ keycode: 1 } as HookKeyEvent)
  ways.hook()
  expect([...open]).toEqual([])
  expect(ways.window()).toBe(true)
  vi.advanceTimersByTime(1000)
  expect(ways.window()).toBe(false)
})
