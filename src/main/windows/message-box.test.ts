import type { BrowserWindow } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import { resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { setMainWindow } from '../ipc/main-window-reference.ts'
import { askInMessageBox } from './message-box.ts'

const { platform } = process
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform })
  setMainWindow(null)
  resetDesktop()
})

test.each([
  ['darwin', false, 1],
  ['darwin', true, 0],
  ['win32', false, 0],
])('on %s, a main window whose visibility is %s is shown %i times for a question', async (system, isVisible, times) => {
  Object.defineProperty(process, 'platform', { value: system })
  const window = { isDestroyed: () => false, isVisible: () => isVisible, show: vi.fn() }
  setMainWindow(window as unknown as BrowserWindow)
  expect(await askInMessageBox({ message: 'Now?', buttons: ['Yes', 'No'], cancelId: 1 })).toBe(1)
  expect(window.show).toHaveBeenCalledTimes(times)
})
