import type { BrowserWindow } from 'electron'

export function hideWindow(window: BrowserWindow): void {
  // Linux still takes a hidden window for the active one, and tells screen readers nothing when it comes up again.
  if (process.platform === 'linux') window.blur()
  window.hide()
}
