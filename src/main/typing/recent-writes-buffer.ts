/** Where a text was written. */
export interface WriteSurface {
  windowHandle: number | null
  appName: string | null
  windowTitle: string | null
}

export interface RecentWriteEntry extends WriteSurface {
  text: string
  at: number
}

/** The texts that the user has just sent: a field that held text and is suddenly empty. In memory only. */
export class RecentWritesBuffer {
  readonly #ttlMs: number
  readonly #maxEntries: number
  readonly #maxChars: number
  #entries: RecentWriteEntry[] = []
  #field: { key: string; text: string } | null = null

  constructor({ ttlMs = 1_800_000, maxEntries = 24, maxChars = 600 } = {}) {
    this.#ttlMs = ttlMs
    this.#maxEntries = maxEntries
    this.#maxChars = maxChars
  }

  /** The new entry when the field was just sent, else null. */
  observe(fieldKey: string, text: string, surface: WriteSurface, now: number): RecentWriteEntry | null {
    const previous = this.#field
    this.#field = { key: fieldKey, text }
    const sent = previous?.text.trim() ?? ''
    if (previous?.key !== fieldKey || text.trim() !== '' || sent.length < 2) return null
    const { windowHandle, appName, windowTitle } = surface
    const entry = { windowHandle, appName, windowTitle, text: sent.slice(-this.#maxChars), at: now }
    this.#dropExpired(now)
    this.#entries = [...this.#entries, entry].slice(-this.#maxEntries)
    return entry
  }

  /** The newest entries of the same window, oldest first. */
  listFor(surface: WriteSurface, now: number, limit = 4): RecentWriteEntry[] {
    this.#dropExpired(now)
    return limit > 0 ? this.#entries.filter((entry) => isSameWindow(entry, surface)).slice(-limit) : []
  }

  clear(): void {
    this.#entries = []
    this.#field = null
  }

  #dropExpired(now: number): void {
    this.#entries = this.#entries.filter(({ at }) => at >= now - this.#ttlMs)
  }
}

function isSameWindow(a: WriteSurface, b: WriteSurface): boolean {
  if (a.windowHandle !== null && a.windowHandle === b.windowHandle) return true
  const [appA, appB] = [a, b].map(({ appName }) => appName?.trim().toLowerCase())
  return Boolean(appA) && appA === appB && Boolean(a.windowTitle) && a.windowTitle === b.windowTitle
}
