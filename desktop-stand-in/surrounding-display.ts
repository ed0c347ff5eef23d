import { isFocusSettled, windowsOnDisplay } from './chromium.ts'
import { keepClipboardIn } from './clipboard.ts'
import { changeDisplays } from './screen.ts'
import { surroundings } from './state.ts'
import { askPersonWith, takeKeysFrom } from './system.ts'
import { openWindows } from './window-list.ts'
import { XClipboard } from './x-clipboard.ts'

const SETTLING_MS = 100
/** Some desktops tell of no active window. */
const DOUBT_MS = 1000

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

  const { displayEvents } = await import('./x-events.ts')
  let focused = display.focusedWindow()
  const followFocus = () => {
    const now = display.focusedWindow()
    if (now === focused) return
    if (!isFocusSettled()) {
      setTimeout(followFocus, SETTLING_MS).unref()
      return
    }
    focused = now
    const window = windowsOnDisplay.get(now)
    if (window) window.gainFocus()
    else for (const open of openWindows) open.loseFocus()
  }
  displayEvents.on('root-changed', () => {
    followFocus()
    // Some window managers note it before they do it.
    setTimeout(followFocus, SETTLING_MS).unref()
  })
  setInterval(followFocus, DOUBT_MS).unref()
}
