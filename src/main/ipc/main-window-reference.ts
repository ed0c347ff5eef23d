import type { BrowserWindow } from 'electron'

let mainWindow: BrowserWindow | null = null

/** Set by the window itself when it opens and when it has closed. */
export function setMainWindow(window: BrowserWindow | null): void {
  mainWindow = window
}

export function getMainWindow(): BrowserWindow | null {
  return mainWindow
}
