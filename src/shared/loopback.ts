/**
 * Local servers are always addressed by this, never by name: "localhost" may mean the IPv6 loopback,
 * where the speech engine doesn't listen.
 */
export const LOOPBACK_HOST = '127.0.0.1'
const LOOPBACK_HOSTNAMES: readonly string[] = ['localhost', 'localhost.']

export function loopbackUrl(port: number, protocol = 'http'): string {
  return `${protocol}://${LOOPBACK_HOST}:${port}`
}

export function isOnThisMachine(url: string): boolean {
  const host = URL.canParse(url) ? new URL(url).hostname.toLowerCase() : ''
  return /^(?:localhost\.?|\[::1\]|127\.\d+\.\d+\.\d+)$/.test(host)
}

/** "localhost:5000", as people write it. What goes to other machines stays encrypted unless somebody says otherwise. */
export function withProtocol(address: string): string {
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address
  return `${isOnThisMachine(`http://${address}`) ? 'http' : 'https'}://${address}`
}

/** Replaces a localhost host; any other text comes back as it was. */
export function normalizeLoopbackUrl<Given extends string | null | undefined>(given: Given): Given | string {
  if (!given) return given
  if (!URL.canParse(given)) {
    return given.replace(/^(https?:\/\/)localhost(?=[:/]|$)/i, (_, scheme: string) => scheme + LOOPBACK_HOST)
  }
  const url = new URL(given)
  if (!LOOPBACK_HOSTNAMES.includes(url.hostname.toLowerCase())) return given
  url.hostname = LOOPBACK_HOST
  return url.href.replace(/\/$/, '')
}
