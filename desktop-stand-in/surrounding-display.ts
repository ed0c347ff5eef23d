import { isFocusSettled, windowsOnDisplay } from './chromium.ts'
import { keepClipboardIn } from './clipboard.ts'
import { changeDisplays } from './screen.ts'
import { surroundings } from './state.ts'
import { askPersonWith, takeKeysFrom } from './system.ts'
import { openWindows } from './window-list.ts'
import { XClipboard } from './x-clipboard.ts'

/** Takes displays, pointer and clipboard from the X display that the program runs on. */
export async function followDisplay(display: typeof import('./x-display.ts')): Promise<void> {
  const { findMonitors } = await import('./x-monitors.ts')
  surroundings.displays = findMonitors()
  surroundings.hasTray = false
  setInterval(() => changeDisplays(findMonitors()), 2000).unref()
  Object.defineProperty(surroundings, 'cursor', { get: display.pointerPosition, configurable: true })
  surroundings.captureArea = (await import('./x-capture.ts')).captureArea
  keepClipboardIn(new XClipboard())
  askPersonWith(() => import('./dialog-window.ts'))
  takeKeysFrom(await import('./x-shortcuts.ts'))

  const { followFocus } = await import('./x-focus.ts')
  let focused = followFocus()
  setInterval(() => {
    const now = followFocus()
    if (now === focused || !isFocusSettled()) return
    focused = now
    const window = windowsOnDisplay.get(now)
    if (window) window.gainFocus()
    else for (const open of openWindows) open.loseFocus()
  }, 100).unref()
}
