import { BrowserWindow, type Rectangle } from 'electron'
import { listen } from '../ipc/handle.ts'
import { askX11Display } from '../system/x11/display.ts'
import { sendToPopupWindow } from './popup-messages.ts'

const NOTHING: Rectangle = { x: 0, y: 0, width: 1, height: 1 }

const cutOut = new WeakSet<BrowserWindow>()

/** Without a compositor all that is transparent is black: there a popup is cut out along its panels. */
export function cutOutIfNeeded(window: BrowserWindow): void {
  const isNeeded = askX11Display()?.ownerOf('_NET_WM_CM_S0') === 0
  if (isNeeded === cutOut.has(window)) return
  if (isNeeded) cutOut.add(window)
  else cutOut.delete(window)
  // Before its page has drawn anything, the whole window is black.
  window.setShape(isNeeded ? [NOTHING] : [])
  sendToPopupWindow(window, 'popup:cutOut', { isNeeded })
}

listen('popup:panelsChanged', (panels, { sender }) => {
  const window = BrowserWindow.fromWebContents(sender)
  // An empty list would give the window its corners back.
  if (window && cutOut.has(window)) window.setShape(panels.length > 0 ? panels : [NOTHING])
})
