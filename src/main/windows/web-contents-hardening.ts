import { pathToFileURL } from 'node:url'
import { type BrowserWindow, shell } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import {
  FILE_ORIGIN,
  isAllowedExternalUrl,
  isAppNavigationTarget,
  isAppOrigin,
  parseAddress,
  redact,
} from '../../shared/url-policy.ts'
import { getLogger } from '../system/logger.ts'
import { pageServerAddress, windowPagesFolder } from './window-pages.ts'

const log = getLogger('WindowContentsHardening')

function appOrigins(): string[] {
  const pageServer = parseAddress(pageServerAddress())
  return pageServer ? [FILE_ORIGIN, pageServer.origin] : [FILE_ORIGIN]
}

function appRendererFileRoot(): string {
  return `${pathToFileURL(windowPagesFolder()).href}/`
}

/** Whether the frame that sent a request shows one of the program's own pages. */
export function isTrustedIpcSender(event: { senderFrame?: { url: string } | null }): boolean {
  let url: string | undefined
  try {
    url = event.senderFrame?.url
  } catch {
    // A frame that has gone meanwhile can't say any more what it showed.
  }
  return typeof url === 'string' && isAppOrigin(url, appOrigins(), appRendererFileRoot())
}

function isAllowedAppNavigation(url: string): boolean {
  return isAppNavigationTarget(url, appOrigins(), appRendererFileRoot())
}

/** Answers false for an address that the policy refuses; a failed hand-over is the caller's. */
export async function openExternalSafe(url: string): Promise<boolean> {
  if (!isAllowedExternalUrl(url)) {
    log.warn(`Blocked external URL: ${redact(url)}`)
    return false
  }
  await shell.openExternal(url)
  return true
}

function openExternalInBackground(url: string): void {
  openExternalSafe(url).catch((failure) =>
    // The system's message may repeat the address.
    log.warn(`openExternal failed: ${causeOf(failure).replaceAll(url, redact(url))}`),
  )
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
