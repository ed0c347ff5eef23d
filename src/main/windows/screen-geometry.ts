import { type Screen, screen } from 'electron'
import { asDipPoint, asDipRect, type Rectangle, type ScreenGeometryPort } from '../../shared/popups/placement.ts'

type ScreenFacility = Pick<Screen, 'getDisplayNearestPoint' | 'getCursorScreenPoint'> &
  Partial<Pick<Screen, 'screenToDipRect'>>

/** The shell refuses fractions, which accessibility readings do have, and also the -0 that rounding makes of some. */
export function inWholePixels({ x, y, width, height }: Rectangle): Rectangle {
  const whole = (length: number) => Math.round(length) + 0
  return { x: whole(x), y: whole(y), width: whole(width), height: whole(height) }
}

/** Only Windows reports other programs' positions in physical pixels that need converting. */
function createShellScreenGeometry(
  screenFacility: ScreenFacility,
  platform: NodeJS.Platform = process.platform,
): ScreenGeometryPort {
  const converts = platform === 'win32' && typeof screenFacility.screenToDipRect === 'function'
  return {
    toDip({ x, y, width, height }: Rectangle) {
      const physical = { x, y, width, height }
      if (!converts || !screenFacility.screenToDipRect) return asDipRect(physical)
      return asDipRect(screenFacility.screenToDipRect(null, inWholePixels(physical)))
    },
    workAreaNear: (point) => asDipRect(screenFacility.getDisplayNearestPoint(point).workArea),
    cursor: () => asDipPoint(screenFacility.getCursorScreenPoint()),
  }
}

let shellGeometry: ScreenGeometryPort | undefined

/** Made at the first placement, because the shell knows no screens before it is ready. */
export function screenGeometry(): ScreenGeometryPort {
  shellGeometry ??= createShellScreenGeometry(screen)
  return shellGeometry
}
