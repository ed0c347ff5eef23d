import { beforeEach, expect, test } from 'vitest'
import {
  callNamesOn,
  callsOf,
  crashPage,
  finishLoading,
  messagesTo,
  resetDesktop,
  surroundings,
} from '../../../desktop-stand-in/steering.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { sendToPopupWindow } from './popup-messages.ts'
import { createPopupWindow, presentPopup, recoverPopupRenderer } from './popup-window-factory.ts'

const open = () => createPopupWindow({ name: 'recording-tip', bounds: { width: 280, height: 80 }, onClosed() {} })
const levelsOf = (window: Electron.BrowserWindow) =>
  messagesTo(window).map(({ values }) => (values[0] as { level: number }).level)

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig({ theme: 'light' })
})

test('a page that loads slowly gets the newest messages, in order', async () => {
  surroundings.isLoadingHeld = true
  const window = open()
  for (let level = 1; level <= 40; level += 1) sendToPopupWindow(window, 'zared:audioLevel', { level })
  expect(messagesTo(window)).toEqual([])
  await finishLoading(window)
  sendToPopupWindow(window, 'zared:audioLevel', { level: 41 })
  expect(levelsOf(window)).toEqual(Array.from({ length: 33 }, (_, index) => index + 9))

  window.destroy()
  sendToPopupWindow(window, 'zared:audioLevel', { level: 42 })
})

test('a crashed page comes back with its theme and what was sent meanwhile, but not again and again', async () => {
  const window = open()
  await finishLoading(window)
  surroundings.isLoadingHeld = true
  crashPage(window)
  sendToPopupWindow(window, 'zared:audioLevel', { level: 1 })
  expect(levelsOf(window)).toEqual([])
  await new Promise((resolve) => setImmediate(resolve))
  await finishLoading(window)
  expect(levelsOf(window)).toEqual([1])
  expect(callsOf('WebContents.insertCSS')).toHaveLength(2)
  expect(callsOf('WebContents.executeJavaScript').at(-1)).toEqual(['document.documentElement.lang = "ko"'])

  const now = Date.now()
  expect(recoverPopupRenderer(window, 'recording-tip', 'crashed', now + 10_000)).toBe(false)
  expect(recoverPopupRenderer(window, 'recording-tip', 'clean-exit', now + 60_000)).toBe(false)
  expect(recoverPopupRenderer(window, 'recording-tip', 'killed', now + 60_000)).toBe(true)
})

test('a popup comes to the top on every show and never takes the focus', () => {
  const window = open()
  presentPopup(window, 'screen-saver')
  presentPopup(window)
  const calls = callNamesOn(window)
  expect(calls.filter((name) => name === 'showInactive')).toHaveLength(1)
  expect(calls.filter((name) => name === 'moveTop')).toHaveLength(2)
  expect(calls).not.toContain('focus')
  expect(callsOf('BrowserWindow.setAlwaysOnTop', window)).toEqual([[true, 'screen-saver'], [true]])
})
