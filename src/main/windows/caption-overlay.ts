import { type BrowserWindow, screen } from 'electron'
import type { PayloadOf } from '../../shared/ipc/contract.ts'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import type { Point, Rectangle } from '../../shared/popups/placement.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { letClicksThrough, takeClicks } from './click-through.ts'
import { definePopup, setPopupBounds } from './popup.ts'
import { getPopupI18nStrings } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'
import { isWithinReach, screenGeometry } from './screen-geometry.ts'

const CAPTION_OVERLAY_HEIGHT = 140
const SHARE_OF_WIDTH = 0.8
const GAP_BELOW = 40

const DRAG_INTERVAL_MS = 16
/** A lost button release must not leave the strip glued to the cursor. */
const CAPTION_DRAG_MAX_MS = 30_000

const log = getLogger('WindowManager')

const overlay = definePopup(
  () => ({
    name: 'caption-overlay',
    bounds: initialCaptionOverlayBounds(),
    backgroundThrottling: true,
    beforeLoad: ignorePointer,
  }),
  {
    onCreated: () => log.info('CaptionOverlay window created'),
    onDisplaysChanged: placeAnew,
  },
)

/** The pointer is over the handle, as the page last said. */
let isHandleUnderPointer = false
let drag: { timer: NodeJS.Timeout; offset: Point; startedAt: number } | undefined

/** At the bottom of the primary display. */
function defaultCaptionOverlayBounds(): Rectangle {
  const area = screen.getPrimaryDisplay().workArea
  const width = Math.round(area.width * SHARE_OF_WIDTH)
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + area.height - CAPTION_OVERLAY_HEIGHT - GAP_BELOW,
    width,
    height: CAPTION_OVERLAY_HEIGHT,
  }
}

/** Where the user dragged the strip to, unless that monitor is gone. */
export function initialCaptionOverlayBounds(): Rectangle {
  const bounds = defaultCaptionOverlayBounds()
  const saved = configGet('captionOverlayPosition')
  if (!saved) return bounds
  const wanted = { ...bounds, x: saved.x, y: saved.y }
  return isWithinReach(wanted) ? wanted : bounds
}

/** The monitor that it was on may be gone, or back. */
function placeAnew(): void {
  const window = overlay.peek()
  if (window && !drag) setPopupBounds(window, initialCaptionOverlayBounds())
}

export function showCaptionOverlay(): void {
  presentPopup(overlay.open())
}

export function hideCaptionOverlay(): void {
  endCaptionOverlayDrag()
  const window = overlay.peek()
  if (!window) return
  overlay.send('caption:hide', {})
  ignorePointer(window)
  window.hide()
}

export function sendToCaptionOverlay<Name extends HeardByPopup>(channel: Name, data: PayloadOf<Name>): void {
  const isState = channel === 'caption:stateChanged' && typeof data === 'object' && data !== null
  overlay.send(channel, isState ? { ...data, _i18n: getPopupI18nStrings() } : data)
}

/** The strip takes the mouse only while the pointer is over its handle. */
export function setCaptionOverlayInteractive(interactive: boolean): void {
  const window = overlay.peek()
  if (!window) return
  isHandleUnderPointer = interactive
  if (interactive) takeClicks(window)
  else if (!drag) ignorePointer(window)
}

export function startCaptionOverlayDrag(): void {
  const window = overlay.peek()
  if (!window || drag) return
  const cursor = screenGeometry.cursor()
  const [x = 0, y = 0] = window.getPosition()
  drag = {
    offset: { x: cursor.x - x, y: cursor.y - y },
    startedAt: steadyNow(),
    timer: setInterval(followCursor, DRAG_INTERVAL_MS),
  }
}

function followCursor(): void {
  const window = overlay.peek()
  if (!window || !drag || steadyNow() - drag.startedAt > CAPTION_DRAG_MAX_MS) {
    isHandleUnderPointer = false
    endCaptionOverlayDrag()
    return
  }
  const cursor = screenGeometry.cursor()
  window.setPosition(Math.round(cursor.x - drag.offset.x), Math.round(cursor.y - drag.offset.y))
}

export function endCaptionOverlayDrag(): void {
  if (!drag) return
  clearInterval(drag.timer)
  drag = undefined
  const window = overlay.peek()
  if (!window) return
  const [x = 0, y = 0] = window.getPosition()
  configSet('captionOverlayPosition', { x, y })
  // The second press of a double click may come before the page could ask for the mouse again.
  if (!isHandleUnderPointer) ignorePointer(window)
}

export function resetCaptionOverlayPosition(): void {
  endCaptionOverlayDrag()
  configSet('captionOverlayPosition', null)
  const window = overlay.peek()
  if (window) setPopupBounds(window, defaultCaptionOverlayBounds())
}

/** The page still sees the pointer move, so that its handle can show up. */
function ignorePointer(window: BrowserWindow): void {
  isHandleUnderPointer = false
  letClicksThrough(window)
}
