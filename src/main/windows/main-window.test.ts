import { app, type BrowserWindow, session } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { callNamesOn, callsOf, crashPage, resetDesktop, setDisplays, tell } from '../../../desktop-stand-in/steering.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { hasTray, onTrayAsked, setIsQuitting } from '../system/run-state.ts'
import { createMainWindow, openFirstWindow, showMainWindow } from './main-window.ts'

const args = process.argv
beforeEach(() => {
  vi.useFakeTimers()
  resetDesktop()
  app.on('window-all-closed', () => {})
  initInMemoryConfig()
})
afterEach(() => {
  process.argv = args
  vi.useRealTimers()
  vi.unstubAllGlobals()
  setIsQuitting(false)
})

test('start-up alone opens the first window, once it knows the settings; a lost one is made anew', async () => {
  expect(showMainWindow()).toBeNull()
  process.argv = [...args, '--autostart']
  const first = createMainWindow()
  // Somebody clicks the program's icon while it starts.
  expect(showMainWindow()).toBeNull()
  expect(first.isVisible()).toBe(false)
  // Another program holds the settings file.
  await vi.advanceTimersByTimeAsync(1000)
  configSet('mainWindowSize', { width: 900, height: 700, isMaximized: false })
  openFirstWindow()
  expect(first.getBounds()).toMatchObject({ width: 900, height: 700 })
  expect(callNamesOn(first)).toContain('focus')
  expect(showMainWindow()).toBe(first)
  first.destroy()
  expect(getMainWindow()).toBeNull()
  const second = showMainWindow()
  expect(second).not.toBe(first)
  expect(second?.isVisible()).toBe(true)
})

test('fits a small work area and stays on top for a second', async () => {
  setDisplays({ width: 1024, height: 740, workArea: { x: 0, y: 0, width: 1024, height: 700 } })
  const window = createMainWindow()
  expect(window.getBounds()).toEqual({ x: 0, y: 0, width: 1024, height: 700 })
  expect(window.isAlwaysOnTop()).toBe(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(window.isAlwaysOnTop()).toBe(false)
})

test('fits the monitor that is left when its own goes, also while it is hidden', () => {
  const laptop = { id: 1, width: 1400, height: 900, workArea: { x: 0, y: 30, width: 1400, height: 870 } }
  setDisplays(laptop, { id: 2, x: 1400, y: 0, width: 1920, height: 1080 })
  const window = createMainWindow()
  window.setBounds({ x: 1410, y: 10, width: 1880, height: 1040 })
  window.hide()
  setDisplays(laptop)
  vi.advanceTimersByTime(200)
  expect(window.getBounds()).toEqual(laptop.workArea)
})

test('launched at login it shows itself without taking the focus', async () => {
  process.argv = [...args, '--autostart']
  configSet('mainWindowSize', { width: 900, height: 700, isMaximized: true })
  const window = createMainWindow()
  expect(window.isVisible()).toBe(false)
  await vi.advanceTimersByTimeAsync(100)
  expect(window.isVisible()).toBe(true)
  const calls = callNamesOn(window)
  expect(calls).toContain('showInactive')
  for (const call of ['show', 'focus', 'setAlwaysOnTop', 'maximize']) expect(calls).not.toContain(call)
  window.focus()
  expect(window.isMaximized()).toBe(true)
})

test('closing hides it to the tray, or quits where the user wants that', async () => {
  const window = createMainWindow()
  window.close()
  await hasTray()
  expect(window.isDestroyed()).toBe(false)
  expect(window.isVisible()).toBe(false)
  expect(showMainWindow()).toBe(window)

  onTrayAsked(async () => false)
  window.close()
  await hasTray()
  expect(window.isMinimized()).toBe(true)
  onTrayAsked(async () => true)

  configSet('closeToTray', false)
  window.close()
  expect(callsOf('app.quit')).toHaveLength(1)
})

test('the title bar’s buttons work the window before any service is there, for no foreign frame', async () => {
  const window = createMainWindow()
  tell('window:maximize', undefined, { url: 'https://evil.example/' })
  expect(window.isMaximized()).toBe(false)
  tell('window:maximize')
  expect(window.isMaximized()).toBe(true)
  tell('window:maximize')
  expect(window.isMaximized()).toBe(false)
  tell('window:close')
  await hasTray()
  expect(window.isVisible()).toBe(false)
})

test('a page that crashed comes back by itself, and after a second crash when the window is asked for', async () => {
  const window = createMainWindow()
  const reload = vi.spyOn(window.webContents, 'reload')
  crashPage(window)
  await vi.advanceTimersByTimeAsync(100)
  expect(reload).toHaveBeenCalledOnce()
  crashPage(window)
  await vi.advanceTimersByTimeAsync(100)
  expect(reload).toHaveBeenCalledOnce()
  showMainWindow()
  expect(reload).toHaveBeenCalledTimes(2)
})

test('links open outside, and nothing but the program’s own pages opens inside', () => {
  const window = createMainWindow() as BrowserWindow
  const navigate = (url: string) => {
    const preventDefault = vi.fn()
    window.webContents.emit('will-navigate', { url, preventDefault })
    return preventDefault.mock.calls.length === 0
  }
  expect(navigate(`file://${process.cwd()}/dist/renderer/index.html`)).toBe(true)
  expect(navigate('file:///etc/passwd.html')).toBe(false)
  expect(navigate('https://example.com/a?b=c')).toBe(false)
  expect(callsOf('shell.openExternal')).toEqual([['https://example.com/a?b=c']])
})

test('drafts are on the disk soon after a pause in typing', async () => {
  const flush = vi.spyOn(session.defaultSession, 'flushStorageData')
  const { webContents } = createMainWindow()
  for (let key = 0; key < 20; key++) {
    webContents.emit('before-input-event', {}, { type: 'keyDown', key: 'a' })
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(flush).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(flush).toHaveBeenCalledOnce()
})
