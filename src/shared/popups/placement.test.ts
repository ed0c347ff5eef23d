import { describe, expect, test } from 'vitest'
import {
  type AnchorKind,
  asDipPoint,
  asDipRect,
  fitAnchoredPanel,
  type Point,
  placeAnchoredPanel,
  placeNearCursor,
  type Rectangle,
  type ScreenGeometryPort,
} from './placement.ts'

const PANEL = { width: 460, height: 238 }

interface TestDisplay {
  /** In device-independent pixels; the taskbar takes the lowest 40. */
  bounds: Rectangle
  scale: number
  /** Where the display's top-left corner lies in physical pixels. */
  physicalOrigin: Point
}

const PRIMARY: TestDisplay = { bounds: rect(0, 0, 1920, 1080), scale: 1, physicalOrigin: { x: 0, y: 0 } }
const FINE_ON_THE_RIGHT: TestDisplay = {
  bounds: rect(1920, 0, 1280, 720),
  scale: 2,
  physicalOrigin: { x: 1920, y: 0 },
}
const LEFT_AND_ABOVE: TestDisplay = {
  bounds: rect(-1600, -300, 1600, 900),
  scale: 1.25,
  physicalOrigin: { x: -2000, y: -300 },
}
const DESK = [PRIMARY, FINE_ON_THE_RIGHT, LEFT_AND_ABOVE]

describe('placing the suggestion panel', () => {
  const at = (x: number, y: number) => ({ x, y })
  test.each<[string, Rectangle | null, AnchorKind, Point, Point, 'up' | 'down']>([
    ['below a caret with room', rect(300, 200, 0, 20), 'caret', at(0, 0), at(300, 226), 'down'],
    ['above a caret near the taskbar', rect(300, 900, 0, 20), 'caret', at(0, 0), at(300, 656), 'up'],
    ['pushed left at the right edge', rect(1900, 200, 0, 20), 'caret', at(0, 0), at(1460, 226), 'down'],
    ['outside a field', rect(100, 100, 600, 300), 'element', at(0, 0), at(100, 406), 'down'],
    ['above a field at the bottom', rect(100, 700, 600, 300), 'element', at(0, 0), at(100, 456), 'up'],
    ['right of a field of full height', rect(0, 0, 900, 1040), 'element', at(0, 0), at(906, 0), 'down'],
    ['left of a field of full height', rect(900, 0, 1020, 1040), 'element', at(0, 0), at(434, 0), 'down'],
    ['in the corner of a field that fills all', rect(0, 0, 1920, 1040), 'element', at(0, 0), at(1454, 796), 'down'],
    ['under the cursor without an anchor', null, 'element', at(500, 500), at(500, 506), 'down'],
    ['under the cursor with a broken anchor', rect(9, 9, -1, 20), 'element', at(500, 500), at(500, 506), 'down'],
    // Physical x 2920 is 500 into the fine display, although 1000 in its own pixels.
    ['on a display of another scale', rect(2920, 200, 0, 40), 'caret', at(0, 0), at(2420, 126), 'down'],
    ['above a caret on the fine display', rect(2920, 1200, 0, 40), 'caret', at(0, 0), at(2420, 356), 'up'],
    ['at negative positions', rect(-1500, -50, 0, 25), 'caret', at(0, 0), at(-1200, -74), 'down'],
  ])('goes %s', (_, anchor, kind, cursor, expected, grow) => {
    const placement = placeAnchoredPanel(portOver(DESK, cursor), anchor, kind, PANEL)
    expect(placement).toEqual({ ...expected, width: 460, maxHeight: 238, grow })
  })

  test('stays on a screen that is too small for it', () => {
    const tiny = { bounds: rect(-300, -200, 300, 200), scale: 1, physicalOrigin: { x: -300, y: -200 } }
    const placement = placeAnchoredPanel(portOver([tiny], { x: 0, y: 0 }), rect(-100, -100, 0, 20), 'caret', PANEL)
    expect(placement).toMatchObject({ x: -300, y: -200 })
  })

  test.each([
    ['below', 116, { y: 140, maxHeight: 220, grow: 'down' }],
    ['above', 201, { y: 0, maxHeight: 195, grow: 'up' }],
  ])('stays %s the line on a much enlarged screen', (_, y, expected) => {
    const enlarged = { bounds: rect(0, 0, 640, 360), scale: 1, physicalOrigin: { x: 0, y: 0 } }
    const placement = placeAnchoredPanel(portOver([enlarged], { x: 0, y: 0 }), rect(50, y, 1, 18), 'caret', PANEL)
    expect(placement).toMatchObject(expected)
  })

  test.each([
    ['up', 100, 638, 100],
    ['down', 100, 500, 100],
    ['down', 0, 500, 1],
    ['up', 900, 500, 238],
  ] as const)('grows %s with %i of content', (grow, content, y, height) => {
    expect(fitAnchoredPanel({ x: 10, y: 500, width: 460, maxHeight: 238, grow }, content)).toEqual(
      rect(10, y, 460, height),
    )
  })
})

describe('placing a popup by the cursor', () => {
  test.each<[string, Point, number, Point]>([
    ['above, centred', { x: 800, y: 600 }, 341, { x: 629, y: 470 }],
    ['below when at the top', { x: 800, y: 60 }, 320, { x: 640, y: 80 }],
    ['inside at the left edge', { x: 5, y: 600 }, 320, { x: 0, y: 470 }],
    ['on a display above and left', { x: -1590, y: -250 }, 320, { x: -1600, y: -230 }],
    ['on the fine display', { x: 3195, y: 300 }, 320, { x: 2880, y: 170 }],
  ])('goes %s', (_, cursor, width, expected) => {
    const workArea = portOver(DESK, cursor).workAreaNear(asDipPoint(cursor))
    expect(placeNearCursor(cursor, { width, height: 110 }, workArea)).toEqual(expected)
  })

  test('keeps a popup that fits neither above nor below on the screen', () => {
    const workArea = rect(0, 0, 800, 500)
    expect(placeNearCursor({ x: 400, y: 250 }, { width: 380, height: 478 }, workArea)).toEqual({ x: 210, y: 22 })
    expect(placeNearCursor({ x: 400, y: 250 }, { width: 900, height: 600 }, workArea)).toEqual({ x: 0, y: 0 })
  })
})

function rect(x: number, y: number, width: number, height: number): Rectangle {
  return { x, y, width, height }
}

/** Chooses displays and converts as Windows does: each display has its own scale around its own origin. */
function portOver(displays: TestDisplay[], cursor: Point): ScreenGeometryPort {
  const contains = ({ x, y, width, height }: Rectangle, point: Point) =>
    point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
  return {
    cursor: () => asDipPoint(cursor),
    toDip(physical) {
      const display =
        displays.find(({ bounds, scale, physicalOrigin }) =>
          contains({ ...physicalOrigin, width: bounds.width * scale, height: bounds.height * scale }, physical),
        ) ?? PRIMARY
      const { bounds, scale, physicalOrigin } = display
      return asDipRect({
        x: bounds.x + (physical.x - physicalOrigin.x) / scale,
        y: bounds.y + (physical.y - physicalOrigin.y) / scale,
        width: physical.width / scale,
        height: physical.height / scale,
      })
    },
    workAreaNear(point) {
      const { bounds } = displays.find((display) => contains(display.bounds, point)) ?? PRIMARY
      return asDipRect(displays.length === 1 ? bounds : { ...bounds, height: bounds.height - 40 })
    },
  }
}
