import type { BrowserWindow } from 'electron'
import type { PayloadOf } from '../../shared/ipc/contract.ts'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import { canSendToWindow } from '../ipc/broadcast.ts'

/** Enough for what one page misses while it loads; older messages only say what newer ones say again. */
const PENDING_LIMIT = 32

interface Delivery {
  popupReady: boolean
  pendingPopupMessages: { channel: string; data: unknown }[]
}

/** Held weakly, so that a closed window takes its state along. */
const deliveries = new WeakMap<BrowserWindow, Delivery>()

function deliveryOf(window: BrowserWindow): Delivery {
  const known = deliveries.get(window)
  if (known) return known
  const delivery: Delivery = { popupReady: false, pendingPopupMessages: [] }
  deliveries.set(window, delivery)
  return delivery
}

/** The shell silently drops what is sent to a page that is still loading: such messages wait here. */
export function sendToPopupWindow<Name extends HeardByPopup>(
  window: BrowserWindow,
  channel: Name,
  data: PayloadOf<Name>,
): void {
  if (!canSendToWindow(window)) return
  const delivery = deliveryOf(window)
  if (delivery.popupReady) {
    window.webContents.send(channel, data)
    return
  }
  delivery.pendingPopupMessages.push({ channel, data })
  if (delivery.pendingPopupMessages.length > PENDING_LIMIT) delivery.pendingPopupMessages.shift()
}

export function holdPopupMessages(window: BrowserWindow): void {
  deliveryOf(window).popupReady = false
}

export function flushPopupMessages(window: BrowserWindow): void {
  const delivery = deliveryOf(window)
  delivery.popupReady = true
  for (const { channel, data } of delivery.pendingPopupMessages.splice(0)) {
    if (canSendToWindow(window)) window.webContents.send(channel, data)
  }
}
