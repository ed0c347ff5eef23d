import { screen } from 'electron'
import { asDipPoint, asDipRect, type Rectangle, type ScreenGeometryPort } from '../../shared/popups/placement.ts'

/** The shell refuses fractions, which accessibility readings do have, and also the -0 that rounding makes of some. */
export function inWholePixels({ x, y, width, height }: Rectangle): Rectangle {
  const whole = (length: number) => Math.round(length) + 0
  return { x: whole(x), y: whole(y), width: whole(width), height: whole(height) }
}

export const screenGeometry: ScreenGeometryPort = {
  /** Only Windows reports other programs' positions in physical pixels that need converting. */
  toDip({ x, y, width, height }: Rectangle) {
    const given = { x, y, width, height }
    return asDipRect(process.platform === 'win32' ? screen.screenToDipRect(null, inWholePixels(given)) : given)
  },
  workAreaNear: (point) => asDipRect(screen.getDisplayNearestPoint(point).workArea),
  cursor: () => asDipPoint(screen.getCursorScreenPoint()),
}
