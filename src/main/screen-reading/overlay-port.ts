import type { Rectangle } from '../../shared/popups/placement.ts'
import { getLogger } from '../system/logger.ts'
import { setPopupBounds } from '../windows/popup.ts'
import {
  getScreenOcrOverlayWindow,
  hideScreenOcrOverlay,
  sendToScreenOcrOverlay,
  showScreenOcrOverlay,
} from '../windows/screen-ocr-overlay.ts'
import type { OverlayPort } from './screen-ocr-ports.ts'

const log = getLogger('ScreenOcrAdapters')

const OVERLAY_READY_TIMEOUT_MS = 500

interface PendingReveal {
  sessionId: string
  bounds: Rectangle
  timer: NodeJS.Timeout
}

/** Fills the overlay while it is hidden, because a window shown at once flashes its previous picture. */
export function createOverlayPort(): OverlayPort {
  let pending: PendingReveal | undefined

  const takePending = () => {
    const taken = pending
    pending = undefined
    clearTimeout(taken?.timer)
    return taken
  }
  const reveal = () => {
    const taken = takePending()
    if (taken) showScreenOcrOverlay(taken.bounds)
  }

  return {
    show(bounds, payload) {
      takePending()
      setPopupBounds(getScreenOcrOverlayWindow(), bounds)
      const timer = setTimeout(() => {
        log.warn('Screen OCR overlay did not report ready in time — showing anyway')
        reveal()
      }, OVERLAY_READY_TIMEOUT_MS)
      pending = { sessionId: payload.sessionId, bounds, timer }
      sendToScreenOcrOverlay('screenOcr:session', payload)
    },
    notifyReady(sessionId) {
      if (pending?.sessionId === sessionId) reveal()
    },
    sendRecognized: (payload) => sendToScreenOcrOverlay('screenOcr:recognized', payload),
    respond: (payload) => sendToScreenOcrOverlay('screenOcr:response', payload),
    hide() {
      takePending()
      sendToScreenOcrOverlay('screenOcr:session', null)
      hideScreenOcrOverlay()
    },
  }
}
