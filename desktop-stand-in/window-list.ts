/** What others do to a window without knowing its kind. */
interface OpenWindow {
  close(): void
  destroy(): void
  isDestroyed(): boolean
  removeAllListeners(): unknown
  asElectron(): Electron.BrowserWindow
}

/** All windows that aren't destroyed, oldest first. */
export const openWindows = new Set<OpenWindow>()
