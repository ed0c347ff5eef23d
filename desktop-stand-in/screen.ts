import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle } from 'electron'
import type { Conforms } from './conformity.ts'
import { surroundings } from './state.ts'

const middle = ({ x, y, width, height }: Rectangle) => ({ x: x + width / 2, y: y + height / 2 })

function distance({ x, y }: Point, area: Rectangle): number {
  const outsideX = Math.max(area.x - x, 0, x - (area.x + area.width - 1))
  const outsideY = Math.max(area.y - y, 0, y - (area.y + area.height - 1))
  return Math.hypot(outsideX, outsideY)
}

/** Where a display lies in the pixels of the hardware. */
export function physicalBounds({ nativeOrigin, size, scaleFactor }: Display): Rectangle {
  return {
    ...nativeOrigin,
    width: Math.round(size.width * scaleFactor),
    height: Math.round(size.height * scaleFactor),
  }
}

class Screen extends EventEmitter {
  getAllDisplays(): Display[] {
    return surroundings.displays
  }

  getPrimaryDisplay(): Display {
    const [primary] = surroundings.displays
    if (!primary) throw new Error('There is no display')
    return primary
  }

  getDisplayNearestPoint(point: Point): Display {
    return surroundings.displays.reduce(
      (nearest, display) => (distance(point, display.bounds) < distance(point, nearest.bounds) ? display : nearest),
      this.getPrimaryDisplay(),
    )
  }

  getDisplayMatching(area: Rectangle): Display {
    return this.getDisplayNearestPoint(middle(area))
  }

  getCursorScreenPoint(): Point {
    return surroundings.cursor ?? middle(this.getPrimaryDisplay().bounds)
  }

  /** Only asked on Windows, where this has no scaling. */
  screenToDipRect(_window: Electron.BrowserWindow | null, area: Rectangle): Rectangle {
    return area
  }

  dipToScreenRect(_window: Electron.BrowserWindow | null, area: Rectangle): Rectangle {
    return area
  }
}

export const screen = new Screen()

const METRICS = ['bounds', 'workArea', 'scaleFactor', 'rotation'] as const

/** Displays were plugged in, taken away or changed. */
export function changeDisplays(displays: Display[]): void {
  const before = surroundings.displays
  surroundings.displays = displays
  for (const display of displays) {
    const old = before.find(({ id }) => id === display.id)
    if (!old) screen.emit('display-added', {}, display)
    const changed = METRICS.filter((name) => old && JSON.stringify(old[name]) !== JSON.stringify(display[name]))
    if (changed.length > 0) screen.emit('display-metrics-changed', {}, display, changed)
  }
  for (const old of before) {
    if (!displays.some(({ id }) => id === old.id)) screen.emit('display-removed', {}, old)
  }
}

export type Checked = Conforms<Screen, Electron.Screen>
