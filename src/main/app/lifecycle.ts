import { app, BrowserWindow } from 'electron'
import { getConfigService } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { setIsQuitting } from '../system/run-state.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'

/** One deadline for everything: the speech engine's own shutdown takes up to 3 s, the rest is for ending its process. */
const SHUTDOWN_TIMEOUT_MS = 4000
/** Closing a window asks its page first, and a page that hangs never answers. */
const WINDOW_CLOSE_TIMEOUT_MS = 1000
/** What was said last may still be on its way to the disk. */
const LAST_WRITES_MS = 500

const log = getLogger('lifecycle')
let isInstalled = false
let isShutdownComplete = false

/** Holds every quit until the registered resources are disposed. */
export function setupLifecycle(): void {
  if (isInstalled) return
  isInstalled = true

  let windowTimer: NodeJS.Timeout | undefined
  app.on('before-quit', () => {
    log.info('[lifecycle] before-quit')
    setIsQuitting(true)
    windowTimer ??= setTimeout(destroyRemainingWindows, WINDOW_CLOSE_TIMEOUT_MS)
  })

  app.on('will-quit', (event) => {
    clearTimeout(windowTimer)
    // The quit that follows needs one of its own: a window may open meanwhile, as to say what failed.
    windowTimer = undefined
    if (isShutdownComplete) return
    event.preventDefault()
    log.info('[lifecycle] will-quit — disposing registered resources')
    void disposeResources().finally(() => {
      isShutdownComplete = true
      // While this event still runs, Electron would take it for a part of the quit that was just called off.
      setImmediate(() => app.quit())
    })
  })

  app.on('browser-window-created', (_event, window) => {
    window.once('session-end', () => {
      log.info('[lifecycle] Windows ends the session')
      // It may end this program as soon as the event is over: what can't be done at once is done at the next start.
      // With a code that says so, no update is installed, which would be broken off. Nothing else may end it first.
      app.on('before-quit', (event) => event.preventDefault())
      void getShutdownRegistry()
        .disposeAll(0)
        .finally(() => setTimeout(() => app.exit(1), LAST_WRITES_MS))
    })
  })
}

async function disposeResources() {
  try {
    const { completed, failed, timedOut } = await getShutdownRegistry().disposeAll(SHUTDOWN_TIMEOUT_MS)
    const names = (list: string[]) => list.join(',') || '-'
    log.info(
      `[lifecycle] shutdown: completed=${completed.length}, failed=${names(failed)}, timedOut=${names(timedOut)}`,
    )
  } catch (thrown) {
    log.warn('[lifecycle] shutdown registry failed:', thrown)
  }
  try {
    if (getConfigService()) log.info('[lifecycle] config flush complete')
  } catch (thrown) {
    log.warn('[lifecycle] config flush failed:', thrown)
  }
}

function destroyRemainingWindows() {
  for (const window of BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) window.destroy()
  }
  // A window that refused to close has called the quit off.
  app.quit()
}
