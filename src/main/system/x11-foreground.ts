import type { ForegroundWindowInfo } from './foreground-window.ts'
import { openX11Display, type X11Display } from './x11-display.ts'

/** Kept open: the question comes with every pause in typing. */
let display: X11Display | null = null

/**
 * The window that the keyboard writes into. Its application goes by the class of its windows, which
 * sandboxed programs and scripts have as well, where the process only names what runs them.
 */
export function x11ForegroundWindow(): ForegroundWindowInfo | null {
  if (display?.isBroken) {
    display.close()
    display = null
  }
  display ??= openX11Display()
  const focused = display?.focusedWindow()
  const named = focused ? display?.nearestProperty(focused, 'WM_CLASS') : null
  if (!display || !named) return null
  const { window, value } = named
  const title = display.nearestProperty(window, '_NET_WM_NAME') ?? display.nearestProperty(window, 'WM_NAME')
  const [instance = '', className = ''] = value.toString('latin1').split('\0')
  return {
    hwnd: window,
    title: title?.value.toString() ?? '',
    processId: display.nearestProperty(window, '_NET_WM_PID')?.value.readUInt32LE() ?? 0,
    appName: className || instance,
    appPath: null,
    bounds: null,
  }
}
