import { type Screen, screen } from 'electron'
import { asDipPoint, asDipRect, type Rectangle, type ScreenGeometryPort } from '../../shared/popups/placement.ts'

type ScreenFacility = Pick<Screen, 'getDisplayNearestPoint' | 'getCursorScreenPoint'> &
  Partial<Pick<Screen, 'screenToDipRect' | 'screenToDipPoint'>>

/** Only Windows reports other programs' positions in physical pixels that need converting. */
export function createShellScreenGeometry(
  screenFacility: ScreenFacility,
  platform: NodeJS.Platform = process.platform,
): ScreenGeometryPort {
  const converts = platform === 'win32' && typeof screenFacility.screenToDipRect === 'function'
  return {
    toDip({ x, y, width, height }: Rectangle) {
      if (!converts || !screenFacility.screenToDipRect) return asDipRect({ x, y, width, height })
      // The shell refuses fractions, which accessibility readings do have.
      const [left, top, wide, high] = [x, y, width, height].map(Math.round) as [number, number, number, number]
      return asDipRect(screenFacility.screenToDipRect(null, { x: left, y: top, width: wide, height: high }))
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
