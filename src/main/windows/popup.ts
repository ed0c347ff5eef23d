import { isDeepStrictEqual } from 'node:util'
import type { BrowserWindow } from 'electron'
import type { PayloadOf } from '../../shared/ipc/contract.ts'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import { type DipPoint, fitInto, placeNearCursor, type Rectangle, type Size } from '../../shared/popups/placement.ts'
import { sendToPopupWindow } from './popup-messages.ts'
import { createPopupWindow, type PopupWindowSpec } from './popup-window-factory.ts'
import { followDisplays, inWholePixels, keepInSight, screenGeometry } from './screen-geometry.ts'

/** A popup that is made on first use and again after its window was destroyed; in between it is only hidden. */
export interface Popup {
  peek(): BrowserWindow | undefined
  open(): BrowserWindow
  isVisible(): boolean
  /** Reaches a live popup only. */
  send<Name extends HeardByPopup>(channel: Name, data: PayloadOf<Name>): void
}

interface PopupEvents {
  onCreated?: () => void
  /** By default it is moved to where it can be seen. */
  onDisplaysChanged?: () => void
  onClosed?: () => void
  onPageGone?: () => void
}

export function definePopup(
  describe: () => Omit<PopupWindowSpec, 'onClosed'>,
  { onCreated, onClosed, onPageGone, onDisplaysChanged }: PopupEvents = {},
): Popup {
  let window: BrowserWindow | undefined
  const peek = () => (window && !window.isDestroyed() ? window : undefined)
  const keepShownInSight = () => {
    const live = peek()
    if (live?.isVisible()) keepInSight(live)
  }
  return {
    peek,
    open() {
      const live = peek()
      if (live) return live
      const leaveDisplays = followDisplays(onDisplaysChanged ?? keepShownInSight)
      const created = createPopupWindow({
        ...describe(),
        onClosed() {
          leaveDisplays()
          if (window !== created) return
          window = undefined
          onClosed?.()
        },
      })
      window = created
      if (onPageGone) created.webContents.on('render-process-gone', onPageGone)
      onCreated?.()
      return created
    },
    isVisible: () => peek()?.isVisible() ?? false,
    send(channel, data) {
      const live = peek()
      if (live) sendToPopupWindow(live, channel, data)
    },
  }
}

export function placePopupNearCursor(
  window: BrowserWindow,
  size: Size,
  cursor: DipPoint = screenGeometry.cursor(),
): void {
  const area = screenGeometry.workAreaNear(cursor)
  const fitting = fitInto(size, area)
  setPopupBounds(window, { ...placeNearCursor(cursor, fitting, area), ...fitting })
}

export function setPopupBounds(window: BrowserWindow, bounds: Rectangle): void {
  const wanted = inWholePixels(bounds)
  window.setBounds(wanted)
  // Windows enlarges or shrinks what comes from a monitor with another scaling, once it is there.
  if (process.platform === 'win32' && !isDeepStrictEqual(window.getBounds(), wanted)) window.setBounds(wanted)
}
