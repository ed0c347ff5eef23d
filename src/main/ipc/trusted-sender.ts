import { pathToFileURL } from 'node:url'
import { FILE_ORIGIN, isAppOrigin, parseAddress } from '../../shared/url-policy.ts'
import { pageServerAddress, windowPagesFolder } from './window-pages.ts'

export function appOrigins(): string[] {
  const pageServer = parseAddress(pageServerAddress())
  return pageServer ? [FILE_ORIGIN, pageServer.origin] : [FILE_ORIGIN]
}

export function appRendererFileRoot(): string {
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
