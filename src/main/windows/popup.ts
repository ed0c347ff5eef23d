import { type BrowserWindow, screen } from 'electron'
import type { PayloadOf } from '../../shared/ipc/contract.ts'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import { clampInto, type DipPoint, placeNearCursor, type Rectangle, type Size } from '../../shared/popups/placement.ts'
import { sendToPopupWindow } from './popup-messages.ts'
import { createPopupWindow, type PopupWindowSpec } from './popup-window-factory.ts'
import { inWholePixels, screenGeometry } from './screen-geometry.ts'

/** A popup that is made on first use and again after its window was destroyed; in between it is only hidden. */
export interface Popup {
  peek(): BrowserWindow | undefined
  open(): BrowserWindow
  isVisible(): boolean
  /** Reaches a live popup only. */
  send<Name extends HeardByPopup>(channel: Name, data: PayloadOf<Name>): void
}

const DISPLAY_CHANGES = ['display-added', 'display-removed', 'display-metrics-changed'] as const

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
  const placeAnew = onDisplaysChanged ?? (() => keepInSight(peek()))
  return {
    peek,
    open() {
      const live = peek()
      if (live) return live
      const created = createPopupWindow({
        ...describe(),
        onClosed() {
          for (const change of DISPLAY_CHANGES) screen.removeListener(change as 'display-removed', placeAnew)
          if (window !== created) return
          window = undefined
          onClosed?.()
        },
      })
      window = created
      for (const change of DISPLAY_CHANGES) screen.on(change as 'display-removed', placeAnew)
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

/** The monitor that it is on may have become smaller, or be gone. */
function keepInSight(window: BrowserWindow | undefined): void {
  if (!window?.isVisible()) return
  const bounds = window.getBounds()
  const { workArea } = screen.getDisplayMatching(bounds)
  setPopupBounds(window, { ...bounds, ...clampInto(bounds, bounds, workArea) })
}

export function placePopupNearCursor(
  window: BrowserWindow,
  size: Size,
  cursor: DipPoint = screenGeometry.cursor(),
): void {
  const position = placeNearCursor(cursor, size, screenGeometry.workAreaNear(cursor))
  setPopupBounds(window, { ...position, ...size })
}

export function setPopupBounds(window: BrowserWindow, bounds: Rectangle): void {
  window.setBounds(inWholePixels(bounds))
}
