import type { PayloadOf } from '../../shared/ipc/contract.ts'
import type { HeardByPopup, PopupApi } from '../../shared/ipc/popup-api.ts'

/** Missing when the page is opened outside the program; it then stays as it is. */
const popupAPI = (globalThis as { popupAPI?: PopupApi }).popupAPI

export const send: PopupApi['send'] = (channel, ...payload) => popupAPI?.send(channel, ...payload)

/** Hears messages that carry a record, and no others. */
export function hear<Name extends HeardByPopup>(channel: Name, callback: (payload: PayloadOf<Name>) => void): void {
  popupAPI?.on(channel, (payload) => {
    if (typeof payload === 'object' && payload !== null) callback(payload)
  })
}

/** Hears every message of a channel, also one without content. */
export function hearAll<Name extends HeardByPopup>(channel: Name, callback: (payload: PayloadOf<Name>) => void): void {
  popupAPI?.on(channel, callback)
}

export function element<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const found = document.getElementById(id)
  if (!found) throw new Error(`The page has no element "${id}"`)
  return found as Kind
}

/** Text from outside reaches a page only as text. */
export function make(tag: string, className: string, text = ''): HTMLElement {
  const made = document.createElement(tag)
  made.className = className
  made.textContent = text
  return made
}

/** A key that is taken from the program in front makes screen readers read its window anew; this comes after that. */
const ANNOUNCE_AFTER_MS = 250
const announced = make('p', 'announced')
announced.ariaLive = 'assertive'
let announceTimer = 0

/**
 * Has screen readers say it, though the window doesn't have the focus. Of several at once only the last is said, and
 * none when that is empty.
 */
export function announce(...texts: (string | false | null | undefined)[]): void {
  window.clearTimeout(announceTimer)
  const text = texts.filter(Boolean).join(', ')
  if (!text) return
  announceTimer = window.setTimeout(() => {
    announced.replaceChildren(make('span', '', text))
  }, ANNOUNCE_AFTER_MS)
}
document.body.append(announced)
