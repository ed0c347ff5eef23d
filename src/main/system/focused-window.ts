import { getForegroundWindowInfo } from './foreground-window.ts'
import { x11FocusedWindow } from './x11-focus.ts'

/**
 * Tells one focused window from another, so that nothing is typed into a window that has meanwhile
 * taken the focus. Null when the system doesn't say.
 */
export function getFocusedWindow(): number | null {
  return process.platform === 'win32' ? (getForegroundWindowInfo()?.hwnd ?? null) : x11FocusedWindow()
}
