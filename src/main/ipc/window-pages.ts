import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app, type BrowserWindow } from 'electron'

/** The built pages: `index.html` for the main window, `popups/<name>/index.html` for each popup. */
export function windowPagesFolder(): string {
  return join(app.getAppPath(), 'dist', 'renderer')
}

/** The built script that gives a window its bridge. */
export function bridgeScriptPath(bridge: 'main-window' | 'popup'): string {
  return join(app.getAppPath(), 'dist', 'bridge', `${bridge}.cjs`)
}

/** Where a development build takes its pages from, so that they reload while they are edited. */
export function pageServerAddress(): string | undefined {
  return app.isPackaged ? undefined : process.env.VYRA_PAGE_SERVER || undefined
}

/** Takes a path within the pages folder; how the load went is heard from the window's own events. */
export function loadWindowPage(window: BrowserWindow, page: string): void {
  const server = pageServerAddress()
  // Not by `loadFile`, which takes a "%" in a folder's name for an escape.
  const address = server ? new URL(page, server) : pathToFileURL(join(windowPagesFolder(), page))
  window.loadURL(address.href).catch(() => {})
}
