import { isAppExcluded } from '../../shared/typing/applications.ts'
import { configGet } from '../settings/config-service.ts'
import { getForegroundWindowInfo } from '../system/foreground-window.ts'
import type { HandState } from './hand-state.ts'

const SAMPLE_INTERVAL_MS = 1000

export interface Foreground {
  appName: string | null
  windowTitle: string | null
  hwnd: number | null
}

/** Knows the application that the user works in, without asking the system at every key. */
export class ForegroundWatch {
  readonly #hands: HandState
  #current: Foreground = { appName: null, windowTitle: null, hwnd: null }
  #sampledAt = 0
  #processId = 0
  #processBefore = 0

  constructor(hands: HandState) {
    this.#hands = hands
  }

  get current(): Foreground {
    return this.#current
  }

  /** Whether the user wants nothing read or counted there. */
  get isExcluded(): boolean {
    return isExcludedByUser(this.#current.appName)
  }

  /**
   * Whether an element belongs to the application just left. The accessibility interface may lag behind, and what it
   * still reads there must not pass for text of the one in front.
   */
  isPast(processId: number | null): boolean {
    return processId === this.#processBefore && processId !== this.#processId
  }

  sample(now: number, { force = false } = {}): void {
    if (!force && now - this.#sampledAt < SAMPLE_INTERVAL_MS) return
    this.#sampledAt = now
    const info = getForegroundWindowInfo()
    if (!info) return
    if (info.hwnd !== this.#current.hwnd) {
      this.#hands.revision += 1
      this.#hands.typedInFocus = false
      this.#hands.unreadKeys = 0
      this.#hands.mayBeComposing = false
    }
    // Some windows don't say whose they are.
    const appName = info.appName || null
    if (appName !== this.#current.appName) this.#processBefore = this.#processId
    this.#processId = info.processId
    this.#current = { appName, windowTitle: info.title || null, hwnd: info.hwnd }
  }
}

export function isExcludedByUser(appName: string | null): boolean {
  const excluded: unknown = configGet('inputExcludedApps')
  return Array.isArray(excluded) && isAppExcluded(appName, excluded.map(String))
}
