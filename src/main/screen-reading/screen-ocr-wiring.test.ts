import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  callsOf,
  crashPage,
  messagesTo,
  moveCursor,
  pressShortcut,
  resetDesktop,
  setDisplays,
  surroundings,
  tell,
} from '../../../desktop-stand-in/steering.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { peekScreenOcrOverlayWindow } from '../windows/screen-ocr-overlay.ts'
import { initScreenOcr } from './screen-ocr-wiring.ts'
import { createScreenOcrDeps, removeForgottenPictures } from './shell-adapters.ts'

let folder = ''
let dispose: () => Promise<void>
const SECOND = { x: 1920, y: 0, width: 1280, height: 720, scaleFactor: 1.5, nativeOrigin: { x: 1920, y: 0 } }

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig()
  folder = mkdtempSync(join(tmpdir(), 'screen-ocr-'))
  app.setPath('temp', folder)
  surroundings.captureArea = ({ width, height }) => ({ width, height, data: Buffer.alloc(width * height * 4, 255) })
  setDisplays({}, SECOND)
  moveCursor(2000, 100)
  dispose = initScreenOcr()
})
afterEach(async () => {
  await dispose()
  rmSync(folder, { recursive: true, force: true })
})

const press = () => getKeyBindingService().emit('triggered', { actionId: 'screen-ocr', type: 'pressed' } as never)
const overlay = () => peekScreenOcrOverlayWindow() as BrowserWindow
const newestSession = () =>
  messagesTo(overlay())
    .filter(({ channel }) => channel === 'screenOcr:session')
    .at(-1)?.values[0] as { sessionId: string; width: number; height: number } | null
async function open() {
  press()
  const session = await vi.waitUntil(() => peekScreenOcrOverlayWindow() && newestSession())
  tell('screenOcr:ready', { sessionId: session.sessionId }, { window: overlay() })
  expect(overlay().isVisible()).toBe(true)
  return session
}
const isFree = () => !overlay().isVisible() && !pressShortcut('Escape')

test('covers the display under the mouse, in that display’s own pixels', async () => {
  expect(await open()).toMatchObject({ width: 1920, height: 1080 })
  expect(overlay().getBounds()).toEqual({ x: 1920, y: 0, width: 1280, height: 720 })
})

test('frees the screen on Escape, when its page is gone, and on a second press', async () => {
  const ways: (() => unknown)[] = [() => pressShortcut('Escape'), press, () => crashPage(overlay())]
  for (const way of ways) {
    await open()
    way()
    expect(isFree(), String(way)).toBe(true)
  }
})

test('leaves Escape to a save dialog, also when that fails', async () => {
  const { sessionId } = await open()
  const answer = Promise.withResolvers<never>()
  surroundings.saveDialogAnswer = answer.promise as never
  tell('screenOcr:request', { sessionId, requestId: 1, request: { type: 'save-image' } }, { window: overlay() })
  await vi.waitFor(() => expect(callsOf('dialog.showSaveDialog')).toHaveLength(1))
  expect(pressShortcut('Escape')).toBe(false)
  answer.reject(new Error('no dialog'))
  await vi.waitFor(() => expect(messagesTo(overlay()).at(-1)?.channel).toBe('screenOcr:response'))
  expect(pressShortcut('Escape')).toBe(true)
  expect(isFree()).toBe(true)
})

test('hears no other page, and nothing malformed', async () => {
  const { sessionId } = await open()
  const request = { type: 'copy-text', text: 'a' }
  tell('screenOcr:dismiss', {})
  tell('screenOcr:request', { sessionId, requestId: 1, request })
  tell('screenOcr:request', { sessionId, requestId: '1', request }, { window: overlay() })
  tell('screenOcr:request', { sessionId, requestId: 1, request: {} }, { window: overlay() })
  tell('screenOcr:request', { sessionId, requestId: 2, request }, { window: overlay() })
  const answers = () => messagesTo(overlay()).filter(({ channel }) => channel === 'screenOcr:response')
  await vi.waitFor(() => expect(answers()).toHaveLength(1))
  expect(answers()[0]?.values).toEqual([{ requestId: 2, ok: true }])
})

test('keeps each picture in a new folder that only this user may open, and forgets none', async () => {
  const { files } = createScreenOcrDeps({} as never, String, () => ({}) as never, {} as never)
  const [used, forgotten] = [await files.writeTemp('a.png', 'a'), await files.writeTemp('a.png', 'b')]
  if (process.platform !== 'win32') expect(statSync(dirname(used)).mode & 0o777).toBe(0o700)
  await files.remove(used)
  expect(readdirSync(folder).map((name) => join(folder, name))).toEqual([dirname(forgotten)])
  removeForgottenPictures()
  expect(readdirSync(folder)).toEqual([])
})
