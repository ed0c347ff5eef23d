/** The only schemes that are handed to the operating system. */
const DEFAULT_EXTERNAL_SCHEMES = ['https:', 'mailto:']
/** Stands for the program's own page files in a list of origins. */
export const FILE_ORIGIN = 'file://'

const LENGTH_LIMIT = 8192
const PAGE_EXTENSION = '.html'

export function parseAddress(text: unknown): URL | undefined {
  if (typeof text !== 'string' || text.trim() === '' || text.length > LENGTH_LIMIT) return undefined
  if (text.startsWith('\\\\') || text.startsWith('//')) return undefined
  return parsed(text)
}

/** Refuses what could leave a folder, also when it hides behind percent escapes. */
function decodedSegments(path: string): string[] | undefined {
  let decoded: string
  try {
    decoded = decodeURIComponent(path)
  } catch {
    return undefined
  }
  if (decoded.includes('\\') || decoded.includes('\0')) return undefined
  const segments = decoded.split('/')
  return segments.some((segment) => segment === '.' || segment === '..') ? undefined : segments
}

function isWindowsDrivePath(segments: string[]): boolean {
  return /^[a-z]:$/i.test(segments[1] ?? '')
}

/** Compares whole segments, so that a sibling whose name begins like the root's is outside. */
export function isFileUrlWithinRoot(url: string, fileRoot: string): boolean {
  const target = parseAddress(url)
  const root = parseAddress(fileRoot)
  if (!target || !root || target.protocol !== 'file:' || root.protocol !== 'file:') return false
  if (target.host.toLowerCase() !== root.host.toLowerCase()) return false

  const targetSegments = decodedSegments(target.pathname)
  const rootSegments = decodedSegments(root.pathname)
  if (!targetSegments || !rootSegments) return false
  while (rootSegments.length > 1 && rootSegments.at(-1) === '') rootSegments.pop()

  const same = isWindowsDrivePath(rootSegments)
    ? (one: string, other: string | undefined) => one.toLowerCase() === other?.toLowerCase()
    : (one: string, other: string | undefined) => one === other
  return rootSegments.every((segment, position) => same(segment, targetSegments[position]))
}

export function isAllowedExternalUrl(url: unknown): boolean {
  const target = parseAddress(url)
  if (!target || !DEFAULT_EXTERNAL_SCHEMES.includes(target.protocol)) return false
  return target.protocol !== 'https:' || (target.hostname !== '' && target.username === '' && target.password === '')
}

/** Whether the address belongs to the program itself; page files only within `fileRoot` when it is given. */
export function isAppOrigin(url: string, appOrigins: readonly string[], fileRoot?: string): boolean {
  const target = parseAddress(url)
  if (!target) return false
  return appOrigins.some((entry) => {
    if (entry === FILE_ORIGIN) {
      return target.protocol === 'file:' && (fileRoot === undefined || isFileUrlWithinRoot(url, fileRoot))
    }
    const origin = parseAddress(entry)?.origin
    // Addresses without a comparable origin all answer the same word.
    return origin !== undefined && origin !== 'null' && origin === target.origin
  })
}

/** Only page documents: a script in place of the page would leave a frameless window with no way back. */
export function isAppNavigationTarget(url: string, appOrigins: readonly string[], fileRoot?: string): boolean {
  if (!isAppOrigin(url, appOrigins, fileRoot)) return false
  const target = parseAddress(url)
  return target?.protocol !== 'file:' || target.pathname.toLowerCase().endsWith(PAGE_EXTENSION)
}

/** What stands for an address in the log: path, query and fragment may carry tokens. */
export function redact(url: unknown): string {
  const target = typeof url === 'string' ? parsed(url) : undefined
  return target ? `${target.protocol}//${target.host}` : '(unparseable)'
}

function parsed(text: string): URL | undefined {
  try {
    return new URL(text)
  } catch {
    return undefined
  }
}
