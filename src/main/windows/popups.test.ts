import { app, BrowserWindow, clipboard } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  callsOf,
  crashPage,
  finishLoading,
  messagesTo,
  moveCursor,
  setDisplays,
  tell,
} from '../../../desktop-stand-in/steering.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { historyPicker, showCommandPicker, showHistoryPicker } from './pickers.ts'
import {
  hideRecordingTip,
  sendAudioLevelToTip,
  showRecordingTip,
  showRecordingTipError,
  updateRecordingTipState,
} from './recording-tip.ts'
import { hideResultPopup, showResultPopup } from './result-popup.ts'

app.on('window-all-closed', () => {})

function onlyWindow(): BrowserWindow {
  const [window] = BrowserWindow.getAllWindows()
  if (!window) throw new Error('No popup was opened')
  return window
}
const channelsTo = (window: BrowserWindow) => messagesTo(window).map(({ channel }) => channel)

beforeEach(() => {
  initInMemoryConfig({ language: 'en' })
  setDisplays({ workArea: { x: 0, y: 0, width: 1920, height: 1040 } })
  moveCursor(1000, 600)
})
afterEach(() => {
  vi.useRealTimers()
  for (const window of BrowserWindow.getAllWindows()) window.destroy()
})

test('the result popup shows, is measured by its page, and reveals its text in the right size', async () => {
  showResultPopup('잃어버리면 안 되는 글', 10_000)
  const window = onlyWindow()
  await finishLoading(window)
  expect(window.getBounds()).toEqual({ x: 800, y: 380, width: 400, height: 200 })
  expect(messagesTo(window)[0]?.values[0]).toMatchObject({ text: '잃어버리면 안 되는 글', _i18n: { copy: 'Copy' } })

  moveCursor(5, 5)
  tell('result:measured', { width: 300, height: 120 })
  tell('result:measured', { width: 0, height: 120 }, { window })
  expect(channelsTo(window)).toEqual(['result:prepare'])
  tell('result:measured', { width: 300, height: 120 }, { window })
  expect(window.getBounds()).toEqual({ x: 850, y: 460, width: 300, height: 120 })
  expect(messagesTo(window).at(-1)).toEqual({ channel: 'result:show', values: [{ autoHideMs: 10_000 }] })
})

test('a popup comes into sight again when its monitor becomes smaller', () => {
  moveCursor(1900, 1000)
  showRecordingTip('recording')
  setDisplays({ workArea: { x: 0, y: 0, width: 800, height: 560 } })
  expect(onlyWindow().getBounds()).toEqual({ x: 480, y: 450, width: 320, height: 110 })
})

test('a result that is never measured still shows, and only the last of two does', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  showResultPopup('first', 1)
  const window = onlyWindow()
  await finishLoading(window)
  vi.advanceTimersByTime(100)
  showResultPopup('second', 2)
  vi.advanceTimersByTime(1000)
  expect(channelsTo(window)).toEqual(['result:prepare', 'result:prepare', 'result:show'])
  expect(messagesTo(window).at(-1)?.values).toEqual([{ autoHideMs: 2 }])

  tell('result:measured', { width: 300, height: 120 }, { window })
  expect(window.getBounds().width).toBe(300)
  hideResultPopup()
  tell('result:measured', { width: 200, height: 90 }, { window })
  expect(window.getBounds().width).toBe(300)
})

test('only pages of the program may write the clipboard, and a failure takes "Copied" back', async () => {
  showResultPopup('text')
  const window = onlyWindow()
  await finishLoading(window)
  const write = vi.spyOn(clipboard, 'writeText')
  tell('clipboard:copy', 'stolen', { url: 'https://example.com/' })
  expect(write).not.toHaveBeenCalled()
  write.mockRejectedValueOnce(new Error('held by another program'))
  tell('clipboard:copy', 'text', { window })
  await vi.waitFor(() => expect(channelsTo(window)).toContain('result:copyFailed'))
  write.mockRestore()
})

test.each([
  [0, 134],
  [10, 478],
  [20, 500],
])('the history picker with %i entries is %i high', (count, height) => {
  showHistoryPicker(Array.from({ length: count }, (_, id) => ({ id: `${id}`, originalText: '', createdAt: 0 })))
  expect(onlyWindow().getBounds()).toMatchObject({ width: 380, height })
})

test.each([
  [0, 174],
  [7, 398],
  [8, 420],
])('the command picker with %i commands is %i high', (count, height) => {
  showCommandPicker(
    Array.from({ length: count }, (_, id) => ({ id: `${id}`, name: '' })),
    null,
  )
  expect(onlyWindow().getBounds()).toMatchObject({ width: 340, height })
})

test('a picker on a much enlarged display keeps all of itself in sight', () => {
  setDisplays({ workArea: { x: 0, y: 0, width: 640, height: 330 } })
  moveCursor(320, 180)
  showHistoryPicker(Array.from({ length: 10 }, (_, id) => ({ id: `${id}`, originalText: '', createdAt: 0 })))
  expect(onlyWindow().getBounds()).toEqual({ x: 130, y: 0, width: 380, height: 330 })
})

test('a picker that is shown again while it fades stays', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  showHistoryPicker([])
  historyPicker.hide()
  vi.advanceTimersByTime(149)
  showHistoryPicker([])
  vi.advanceTimersByTime(1000)
  expect(historyPicker.isVisible()).toBe(true)
  historyPicker.hide()
  vi.advanceTimersByTime(150)
  expect(historyPicker.isVisible()).toBe(false)
})

test('the tip comes up for an error, and only then or for a recording', async () => {
  sendAudioLevelToTip(0.5)
  updateRecordingTipState('thinking')
  expect(BrowserWindow.getAllWindows()).toEqual([])
  showRecordingTipError('No microphone')
  const window = onlyWindow()
  await finishLoading(window)
  expect(window.getBounds()).toEqual({ x: 840, y: 470, width: 320, height: 110 })
  const moves = callsOf('BrowserWindow.setBounds', window).length
  showRecordingTipError('Still none')
  expect(callsOf('BrowserWindow.setBounds', window)).toHaveLength(moves)
  hideRecordingTip()
  expect(messagesTo(window).map(({ values }) => values[0])).toMatchObject([
    { state: 'error', errorMessage: 'No microphone' },
    { state: 'error', errorMessage: 'Still none' },
    { state: 'idle' },
  ])
})

test('clicks go through the tip once nothing is recorded any more', () => {
  showRecordingTip('preparing')
  updateRecordingTipState('recording')
  updateRecordingTipState('thinking')
  expect(callsOf('BrowserWindow.setIgnoreMouseEvents', onlyWindow())).toEqual([[false], [false], [true]])
})

test('a recording tip whose page crashes shows the recording again', async () => {
  showRecordingTip('recording')
  const window = onlyWindow()
  await finishLoading(window)
  crashPage(window)
  await new Promise((resolve) => setImmediate(resolve))
  await finishLoading(window)
  const states = messagesTo(window).map(({ values }) => (values[0] as { state: string }).state)
  expect(states).toEqual(['recording', 'recording'])
})
