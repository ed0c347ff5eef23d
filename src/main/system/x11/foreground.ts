import type { ForegroundWindowInfo } from '../foreground-window-info.ts'
import { steadyNow } from '../steady-clock.ts'
import { askX11Display } from './display.ts'

/** What is asked again for the same window only after a while: each answer takes a trip to the display. */
let last: { focused: number; at: number; info: ForegroundWindowInfo } | undefined
const DESCRIPTION_LASTS_MS = 1000

/**
 * The window that the keyboard writes into. Its application goes by the class of its windows, which
 * sandboxed programs and scripts have as well, where the process only names what runs them.
 */
export function x11ForegroundWindow(): ForegroundWindowInfo | null {
  const display = askX11Display()
  const focused = display?.focusedWindow()
  if (last && last.focused === focused && steadyNow() - last.at < DESCRIPTION_LASTS_MS) return last.info
  const named = focused ? display?.nearestProperty(focused, 'WM_CLASS') : null
  if (!display || !focused || !named) return null
  const { window, value } = named
  const title = display.nearestProperty(window, '_NET_WM_NAME') ?? display.nearestProperty(window, 'WM_NAME')
  const [instance = '', className = ''] = value.toString('latin1').split('\0')
  const info = {
    hwnd: window,
    title: title?.value.toString() ?? '',
    processId: display.nearestProperty(window, '_NET_WM_PID')?.value.readUInt32LE() ?? 0,
    appName: className || instance,
    appPath: null,
    bounds: null,
  }
  last = { focused, at: steadyNow(), info }
  return info
}
