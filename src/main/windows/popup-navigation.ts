import { causeOf } from '../../shared/errors.ts'
import type { CommandChoice, PickerKey } from '../../shared/popups/payloads.ts'
import type { Point } from '../../shared/popups/placement.ts'
import type { PickerKind } from './pickers.ts'

interface PopupNavigationWindowPort {
  /** Fetches the items and shows the picker. */
  show(): void
  hide(): void
  isVisible(): boolean
  sendKey(key: PickerKey): void
  /** Takes device-independent pixels. */
  containsPoint?(point: Point): boolean
}

interface PopupNavigationDeps {
  windows: Record<PickerKind, PopupNavigationWindowPort>
  shortcuts: {
    register(accelerator: string, callback: () => void): boolean
    unregister(accelerator: string): void
  }
  /** Others may hear it as well, and it is for one alone. */
  pressEscape(): void
  insertText(text: string): Promise<unknown>
  applyCommandSelection(choice: CommandChoice): void
  warn?(text: string): void
  schedule?(run: () => void, delayMs: number): void
  /** Answers how to stop it. */
  startTimer?(run: () => void, delayMs: number): () => void
}

const DIGITS = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '0'] as const

export const POPUP_NAV_KEYS: readonly (readonly [accelerator: string, key: PickerKey])[] = [
  ['Up', 'ArrowUp'],
  ['Down', 'ArrowDown'],
  ['Return', 'Enter'],
  ['Escape', 'Escape'],
  ...DIGITS.flatMap((digit) => [[digit, digit] as const, [`num${digit}`, digit] as const]),
]

/** The keys of a forgotten picker must not stay away from every other program. */
export const POPUP_IDLE_DISMISS_MS = 15_000
/** Lets the focused application settle after the picker has gone. */
const INSERT_DELAY_MS = 200

/**
 * The pickers never take the focus, so they can't hear the keyboard. While one of them shows, it is lent
 * the navigation keys of the whole desktop; whichever way it goes, the keys go back.
 */
export class PopupNavigationController {
  #owner: PickerKind | undefined
  #areKeysRegistered = false
  #stopIdleTimer: (() => void) | undefined
  readonly #deps: PopupNavigationDeps

  constructor(deps: PopupNavigationDeps) {
    this.#deps = deps
  }

  get owner(): PickerKind | undefined {
    return this.#owner
  }

  toggle(kind: PickerKind): void {
    if (this.#deps.windows[kind].isVisible()) this.dismiss(kind)
    else this.show(kind)
  }

  show(kind: PickerKind): void {
    const { windows } = this.#deps
    const other = windows[kind === 'history' ? 'command' : 'history']
    if (other.isVisible()) other.hide()
    try {
      windows[kind].show()
    } catch (thrown) {
      this.#giveKeysBack()
      this.#warn(`The ${kind} popup could not be shown: ${causeOf(thrown)}`)
      return
    }
    this.#owner = kind
    this.#registerKeys()
    this.#restartIdleTimer()
  }

  handlePointerDown(point: Point): void {
    if (!this.#owner) return
    const { containsPoint } = this.#deps.windows[this.#owner]
    if (containsPoint && !containsPoint(point)) this.dismiss(this.#owner)
  }

  /** Answers whether a picker was open. */
  close(): boolean {
    const { owner } = this
    if (owner) this.dismiss(owner)
    return owner !== undefined
  }

  dismiss(kind: PickerKind): void {
    this.#deps.windows[kind].hide()
    if (this.#owner === kind) this.#giveKeysBack()
  }

  selectHistoryItem(text: string): void {
    this.dismiss('history')
    const { schedule = setTimeout } = this.#deps
    schedule(async () => {
      try {
        await this.#deps.insertText(text)
      } catch (thrown) {
        this.#warn(`History popup insert failed: ${causeOf(thrown)}`)
      }
    }, INSERT_DELAY_MS)
  }

  selectCommand(choice: CommandChoice): void {
    this.dismiss('command')
    this.#deps.applyCommandSelection(choice)
  }

  dispose(): void {
    this.#giveKeysBack()
  }

  #routeKey(key: PickerKey): void {
    if (!this.#owner) return
    const window = this.#deps.windows[this.#owner]
    if (!window.isVisible()) {
      this.#giveKeysBack()
      return
    }
    window.sendKey(key)
    this.#restartIdleTimer()
  }

  #restartIdleTimer(): void {
    this.#stopIdleTimer?.()
    const { owner } = this
    const { startTimer = startOneShotTimer } = this.#deps
    this.#stopIdleTimer = owner && startTimer(() => this.dismiss(owner), POPUP_IDLE_DISMISS_MS)
  }

  #registerKeys(): void {
    if (this.#areKeysRegistered) return
    this.#areKeysRegistered = true
    for (const [accelerator, key] of POPUP_NAV_KEYS) {
      const press = () => (key === 'Escape' ? this.#deps.pressEscape() : this.#routeKey(key))
      try {
        const taken = this.#deps.shortcuts.register(accelerator, press)
        if (!taken) this.#warn(`Popup nav key not registered (held elsewhere): ${accelerator}`)
      } catch {
        this.#warn(`Popup nav key registration threw: ${accelerator}`)
      }
    }
  }

  #giveKeysBack(): void {
    this.#owner = undefined
    this.#stopIdleTimer?.()
    this.#stopIdleTimer = undefined
    if (!this.#areKeysRegistered) return
    this.#areKeysRegistered = false
    for (const [accelerator] of POPUP_NAV_KEYS) {
      try {
        this.#deps.shortcuts.unregister(accelerator)
      } catch {
        // One key that can't be given back must not keep the others.
      }
    }
  }

  #warn(text: string): void {
    this.#deps.warn?.(text)
  }
}

function startOneShotTimer(run: () => void, delayMs: number): () => void {
  const timer = setTimeout(run, delayMs)
  return () => clearTimeout(timer)
}
