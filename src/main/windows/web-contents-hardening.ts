import { type BrowserWindow, shell } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isAllowedExternalUrl, isAppNavigationTarget, redact } from '../../shared/url-policy.ts'
import { appOrigins, appRendererFileRoot } from '../ipc/trusted-sender.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('WindowContentsHardening')

function isAllowedAppNavigation(url: string): boolean {
  return isAppNavigationTarget(url, appOrigins(), appRendererFileRoot())
}

/** Answers false for an address that the policy refuses; a failed hand-over is the caller's. */
export async function openExternalSafe(url: string): Promise<boolean> {
  if (!isAllowedExternalUrl(url)) {
    log.warn(`Blocked external URL: ${redact(url)}`)
    return false
  }
  try {
    await shell.openExternal(url)
  } catch (failure) {
    // The system's message may repeat the address, and a search holds the user's own words.
    throw new Error(causeOf(failure).replaceAll(url, redact(url)))
  }
  return true
}

function openExternalInBackground(url: string): void {
  openExternalSafe(url).catch((failure) => log.warn(`openExternal failed: ${causeOf(failure)}`))
}

/** Keeps a window on the program's own pages; links meant for the outside open there. Call before its page loads. */
export function hardenWindowContents({ webContents }: BrowserWindow): void {
  const guard = (event: { preventDefault(): void }, url: string) => {
    if (isAllowedAppNavigation(url)) return
    event.preventDefault()
    openExternalInBackground(url)
  }
  webContents.on('will-navigate', (event) => guard(event, event.url))
  webContents.on('will-redirect', (event) => guard(event, event.url))
  webContents.setWindowOpenHandler(({ url }) => {
    openExternalInBackground(url)
    return { action: 'deny' }
  })
  webContents.on('will-attach-webview', (event) => event.preventDefault())
}
