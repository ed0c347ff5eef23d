import { foregroundWindowAnswers, getForegroundWindowInfo } from './foreground-window.ts'
import type { PasteSource } from './synthetic-keys.ts'
import { x11FocusCaughtUp, x11FocusedWindow } from './x11/focus.ts'
import { type PasteWatch, watchX11Paste } from './x11/paste-watch.ts'

/** After this time the program counts as hung. */
const PATIENCE_MS = 5000

/**
 * Tells one focused window from another, so that nothing is typed into a window that has meanwhile
 * taken the focus. Null when the system doesn't say.
 */
export function getFocusedWindow(): number | null {
  return process.platform === 'win32' ? (getForegroundWindowInfo()?.hwnd ?? null) : x11FocusedWindow()
}

/** Whether the focused window's program gets to its input while it can be waited for; null where it can't be asked. */
export function focusedWindowCaughtUp(): Promise<boolean | null> {
  return process.platform === 'win32' ? foregroundWindowAnswers(PATIENCE_MS) : x11FocusCaughtUp(PATIENCE_MS)
}

/** Null where the system doesn't tell who fetches the clipboard. */
export function watchPaste(window: number | null, source: PasteSource): PasteWatch | null {
  return process.platform === 'linux' && window !== null ? watchX11Paste(window, source) : null
}
