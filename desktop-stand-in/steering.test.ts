import { app, BrowserWindow, ClipboardItem, clipboard, dialog, ipcMain, safeStorage } from 'electron'
import { beforeEach, expect, test } from 'vitest'
import { callNamesOn, crashPage, finishLoading, messagesTo, request, resetDesktop, surroundings } from './steering.ts'

beforeEach(resetDesktop)

test('a window without a page tells its life in the documented order', async () => {
  surroundings.isLoadingHeld = true
  const window = new BrowserWindow({ show: false })
  const heard: string[] = []
  window.webContents.on('did-start-loading', () => heard.push('start'))
  window.webContents.on('did-finish-load', () => heard.push('finish'))
  window.once('ready-to-show', () => heard.push('ready'))
  window.webContents.on('render-process-gone', (_event, { reason }) => heard.push(reason))
  void window.loadFile('page.html')
  await finishLoading(window)
  crashPage(window, 'oom')
  expect(heard).toEqual(['start', 'ready', 'finish', 'oom'])

  window.showInactive()
  window.webContents.send('greeting', { to: 'page' })
  expect(BrowserWindow.getFocusedWindow()).toBeNull()
  expect(callNamesOn(window)).toContain('showInactive')
  expect(messagesTo(window)).toEqual([{ channel: 'greeting', values: [{ to: 'page' }] }])

  window.once('close', (event) => event.preventDefault())
  window.close()
  expect(window.isDestroyed()).toBe(false)
  window.close()
  expect(window.isDestroyed()).toBe(true)
  expect(() => window.show()).toThrow('destroyed')
})

test('requests fail as they do across processes', async () => {
  ipcMain.handle('sum', (event, [a, b]: [number, number]) => ({ sum: a + b, from: event.senderFrame?.url }))
  ipcMain.handle('uncopyable', () => () => {})
  await expect(request('sum', [2, 3], { url: 'file:///a.html' })).resolves.toEqual({ sum: 5, from: 'file:///a.html' })
  await expect(request('missing')).rejects.toThrow("No handler registered for 'missing'")
  await expect(request('uncopyable')).rejects.toThrow('could not be cloned')
})

test('a quit can be held twice and ends once', () => {
  const heard: string[] = []
  app.on('before-quit', () => heard.push('before'))
  app.once('will-quit', (event) => {
    event.preventDefault()
    heard.push('held')
  })
  app.on('quit', () => heard.push('quit'))
  app.quit()
  app.quit()
  expect(heard).toEqual(['before', 'held', 'before', 'quit'])
})

test('the system can refuse', async () => {
  expect((await dialog.showMessageBox({ message: 'Run it?', buttons: ['Run', 'Cancel'], cancelId: 1 })).response).toBe(
    1,
  )
  const secret = safeStorage.encryptString('secret')
  expect(secret.includes('secret')).toBe(false)
  expect(safeStorage.decryptString(secret)).toBe('secret')
  surroundings.isEncryptionAvailable = false
  expect(() => safeStorage.encryptString('secret')).toThrow()
})

test('the clipboard keeps formats side by side', async () => {
  await clipboard.write([new ClipboardItem({ 'text/plain': 'words', 'text/html': '<b>words</b>' })])
  expect(await clipboard.readText()).toBe('words')
  expect((await clipboard.read())[0]?.types).toEqual(['text/plain', 'text/html'])
})
