import { type BrowserWindow, screen } from 'electron'

const LOOK_EVERY_MS = 60

const watches = new WeakMap<BrowserWindow, NodeJS.Timeout>()

/** Clicks go to whatever is below the window, whose page still sees the pointer move. */
export function letClicksThrough(window: BrowserWindow): void {
  window.setIgnoreMouseEvents(true, { forward: true })
  // Electron forwards these moves on Windows and macOS only.
  if (process.platform === 'linux' && !watches.has(window)) {
    watches.set(window, setInterval(showPointer(window), LOOK_EVERY_MS).unref())
    window.once('closed', () => stopWatching(window))
  }
}

export function takeClicks(window: BrowserWindow): void {
  stopWatching(window)
  window.setIgnoreMouseEvents(false)
}

function stopWatching(window: BrowserWindow): void {
  clearInterval(watches.get(window))
  watches.delete(window)
}

function showPointer(window: BrowserWindow): () => void {
  let last = ''
  return () => {
    if (window.isDestroyed() || !window.isVisible()) return
    const cursor = screen.getCursorScreenPoint()
    const bounds = window.getBounds()
    const [x, y] = [cursor.x - bounds.x, cursor.y - bounds.y]
    const isInside = x >= 0 && y >= 0 && x < bounds.width && y < bounds.height
    const now = isInside ? `${x},${y}` : ''
    if (now === last) return
    last = now
    window.webContents.sendInputEvent({ type: isInside ? 'mouseMove' : 'mouseLeave', x, y })
  }
}
