import type { Rectangle } from '../../shared/popups/placement.ts'
import { getLogger } from '../system/logger.ts'
import { hideWindow } from './hide-window.ts'
import { definePopup, setPopupBounds } from './popup.ts'

const log = getLogger('ScreenOcrOverlay')

let reportLostOverlay: () => void = () => {}

/** Tells of an overlay whose page or window is gone; answers how to stop hearing of it. */
export function onScreenOcrOverlayLost(listener: () => void): () => void {
  reportLostOverlay = listener
  return () => {
    reportLostOverlay = () => {}
  }
}

const overlay = definePopup(
  () => ({ name: 'screen-ocr', bounds: { width: 800, height: 600 }, transparent: false, focusable: true }),
  {
    onCreated: () => log.info('ScreenOcrOverlay window created'),
    onPageGone: () => reportLostOverlay(),
    onClosed: () => reportLostOverlay(),
  },
)

export const getScreenOcrOverlayWindow = overlay.open
export const peekScreenOcrOverlayWindow = overlay.peek
export const isScreenOcrOverlayVisible = overlay.isVisible
export const sendToScreenOcrOverlay = overlay.send

/** Covers one monitor whole, taskbar included. */
export function showScreenOcrOverlay(bounds: Rectangle): void {
  const window = overlay.open()
  setPopupBounds(window, bounds)
  window.setAlwaysOnTop(true, 'screen-saver')
  window.show()
  // Showing can push a window back into the work area.
  setPopupBounds(window, bounds)
  window.moveTop()
  window.focus()
}

export function hideScreenOcrOverlay(): void {
  const window = overlay.peek()
  if (window?.isVisible()) hideWindow(window)
}
