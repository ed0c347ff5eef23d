import { type BrowserWindow, type Screen, screen } from 'electron'
import {
  asDipPoint,
  asDipRect,
  clampInto,
  type DipPoint,
  fitInto,
  type Point,
  type Rectangle,
  type ScreenGeometryPort,
} from '../../shared/popups/placement.ts'

/** The shell refuses fractions, which accessibility readings do have, and also the -0 that rounding makes of some. */
export function inWholePixels({ x, y, width, height }: Rectangle): Rectangle {
  const whole = (length: number) => Math.round(length) + 0
  return { x: whole(x), y: whole(y), width: whole(width), height: whole(height) }
}

type ScreenFacility = Pick<Screen, 'getDisplayNearestPoint' | 'getCursorScreenPoint' | 'getPrimaryDisplay'> &
  Partial<Pick<Screen, 'screenToDipRect'>>

function createShellScreenGeometry(
  facility: ScreenFacility,
  platform: NodeJS.Platform = process.platform,
): ScreenGeometryPort {
  return {
    /** A Mac's programs tell their positions as the shell does. */
    toDip({ x, y, width, height }: Rectangle) {
      const given = { x, y, width, height }
      if (platform === 'linux') {
        const { scaleFactor } = facility.getPrimaryDisplay()
        return asDipRect({
          x: x / scaleFactor,
          y: y / scaleFactor,
          width: width / scaleFactor,
          height: height / scaleFactor,
        })
      }
      const converted = platform === 'win32' && facility.screenToDipRect?.(null, inWholePixels(given))
      return asDipRect(converted || given)
    },
    workAreaNear: (point) => asDipRect(facility.getDisplayNearestPoint(point).workArea),
    cursor: () => asDipPoint(facility.getCursorScreenPoint()),
  }
}

export const screenGeometry = createShellScreenGeometry(screen)

/**
 * By what whole number a desktop on Linux enlarges its programs. The rest, as of 150 %, comes from larger fonts, which
 * only the shell takes for a scale.
 */
export const desktopScale = (): number => Math.max(1, Math.floor(screen.getPrimaryDisplay().scaleFactor))

/** Takes a place as the global hook tells it. */
export function pointerToDip({ x, y }: Point): DipPoint {
  return asDipPoint(process.platform === 'darwin' ? { x, y } : screen.screenToDipPoint({ x, y }))
}

const DISPLAY_CHANGES = ['display-added', 'display-removed', 'display-metrics-changed'] as const

export function followDisplays(listener: () => void): () => void {
  for (const change of DISPLAY_CHANGES) screen.on(change as 'display-removed', listener)
  return () => {
    for (const change of DISPLAY_CHANGES) screen.removeListener(change as 'display-removed', listener)
  }
}

/** The monitor that it was on may have become smaller, or be gone. */
export function keepInSight(window: BrowserWindow): void {
  const bounds = window.getBounds()
  const { workArea } = screen.getDisplayMatching(bounds)
  const size = fitInto(bounds, workArea)
  window.setBounds(inWholePixels({ ...size, ...clampInto(bounds, size, workArea) }))
}

const GRIP_BELOW_TOP = 20

/** Whether somebody can take hold of a window there: the monitor that it was on may be gone. */
export function isWithinReach(window: Rectangle): boolean {
  const grip = { x: window.x + Math.round(window.width / 2), y: window.y + GRIP_BELOW_TOP }
  return screen
    .getAllDisplays()
    .some(
      ({ workArea: { x, y, width, height } }) =>
        grip.x >= x && grip.x < x + width && grip.y >= y && grip.y < y + height,
    )
}
