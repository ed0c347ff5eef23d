export interface Point {
  x: number
  y: number
}
export interface Size {
  width: number
  height: number
}
export type Rectangle = Point & Size

/** How many suggestions are shown at once; their window is as high as they are. */
export const SUGGESTIONS_SHOWN = 3

/**
 * Positions in device-independent pixels. Other programs report carets and fields in physical pixels;
 * the mark keeps the compiler from letting one through as the other.
 */
declare const dip: unique symbol
export type DipPoint = Point & { readonly [dip]: true }
type DipRect = Rectangle & { readonly [dip]: true }

export function asDipPoint({ x, y }: Point): DipPoint {
  return { x, y } as DipPoint
}

export function asDipRect({ x, y, width, height }: Rectangle): DipRect {
  return { x, y, width, height } as DipRect
}

/** The screens as placement sees them. */
export interface ScreenGeometryPort {
  toDip(physical: Rectangle): DipRect
  /** Without taskbar and docks. */
  workAreaNear(point: DipPoint): DipRect
  cursor(): DipPoint
}

/** What an anchor rectangle is: the caret, or only the whole focused element. */
export type AnchorKind = 'caret' | 'element' | null

export interface AnchoredPanelPlacement extends Point {
  width: number
  maxHeight: number
  /** "up" for a panel above its anchor: it keeps its lower edge when it shrinks. */
  grow: 'up' | 'down'
}

const ANCHOR_GAP = 6
const CURSOR_GAP = 20

/** Next to the caret like an input method's candidates, or under the cursor when nothing is known. */
function anchorFloatingPanel(
  anchor: Rectangle | null | undefined,
  anchorKind: AnchorKind,
  cursor: Point,
  size: Size,
  workArea: Rectangle,
  gap = ANCHOR_GAP,
): Point {
  const usable = isUsableRect(anchor)
  if (usable && anchorKind === 'element') return anchorOutsideElement(anchor, size, workArea, gap)

  const reference = usable ? anchor : { ...cursor, width: 0, height: 0 }
  const below = reference.y + reference.height + gap
  const above = reference.y - gap - size.height
  const fitsBelow = below + size.height <= workArea.y + workArea.height
  const y = fitsBelow || above < workArea.y ? below : above
  return clampInto({ x: reference.x, y }, size, workArea)
}

function anchorFloatingPanelInDips(
  anchor: DipRect | null | undefined,
  anchorKind: AnchorKind,
  cursor: DipPoint,
  size: Size,
  workArea: DipRect,
  gap = ANCHOR_GAP,
): DipPoint {
  return asDipPoint(anchorFloatingPanel(anchor, anchorKind, cursor, size, workArea, gap))
}

/** An element may be a field of many lines: the panel stays off it while any side has room. */
function anchorOutsideElement(element: Rectangle, size: Size, workArea: Rectangle, gap: number): Point {
  const right = element.x + element.width
  const bottom = element.y + element.height
  const sides = [
    { x: element.x, y: bottom + gap },
    { x: element.x, y: element.y - gap - size.height },
    { x: right + gap, y: element.y },
    { x: element.x - gap - size.width, y: element.y },
  ]
  return (
    sides.find((point) => fitsInWorkArea(point, size, workArea)) ??
    clampInto({ x: right - size.width - gap, y: bottom - size.height - gap }, size, workArea)
  )
}

/** Takes the anchor in physical pixels; this is the one place where it becomes device-independent. */
export function placeAnchoredPanel(
  port: ScreenGeometryPort,
  physicalAnchor: Rectangle | null | undefined,
  anchorKind: AnchorKind,
  size: Size,
  gap = ANCHOR_GAP,
): AnchoredPanelPlacement {
  const cursor = port.cursor()
  const anchor = isUsableRect(physicalAnchor) ? port.toDip(physicalAnchor) : null
  const workArea = port.workAreaNear(anchor ? asDipPoint({ x: anchor.x, y: anchor.y + anchor.height }) : cursor)
  const line = anchor ?? { ...cursor, width: 0, height: 0 }
  const isField = anchor !== null && anchorKind === 'element'
  const height = isField ? size.height : heightBesideLine(line, size.height, workArea, gap)
  const { width } = size
  const { x, y } = anchorFloatingPanelInDips(anchor, anchorKind, cursor, { width, height }, workArea, gap)
  return { x, y, width, maxHeight: height, grow: y + height <= line.y ? 'up' : 'down' }
}

/** A higher panel would cover the line that is being written; one of less than half its height would show too little. */
function heightBesideLine(line: Rectangle, wanted: number, workArea: Rectangle, gap: number): number {
  const above = line.y - workArea.y
  const below = workArea.y + workArea.height - line.y - line.height
  const room = Math.floor(Math.max(above, below) - gap)
  return room < wanted / 2 ? wanted : Math.min(room, wanted)
}

/**
 * The window for what is really drawn. The transparent rest of a taller one would take the clicks meant
 * for the text beside it.
 */
export function fitAnchoredPanel(placement: AnchoredPanelPlacement, contentHeight: number): Rectangle {
  const { x, y, width, maxHeight, grow } = placement
  const height = clamp(Math.round(contentHeight), 1, maxHeight)
  return { x, y: grow === 'up' ? y + maxHeight - height : y, width, height }
}

/** Centred above the cursor, or below it where there is no room. */
export function placeNearCursor(cursor: Point, size: Size, workArea: Rectangle, gap = CURSOR_GAP): Point {
  const x = clamp(cursor.x - Math.round(size.width / 2), workArea.x, workArea.x + workArea.width - size.width)
  const above = cursor.y - size.height - gap
  const y = above < workArea.y ? cursor.y + gap : above
  const lowest = workArea.y + workArea.height - size.height
  return { x, y: y > lowest ? Math.max(workArea.y, lowest) : y }
}

/** A box larger than its area sits at the area's start. */
function clamp(value: number, min: number, max: number): number {
  return max < min ? min : Math.min(Math.max(value, min), max)
}

export function clampInto({ x, y }: Point, size: Size, area: Rectangle): Point {
  return {
    x: clamp(x, area.x, area.x + area.width - size.width),
    y: clamp(y, area.y, area.y + area.height - size.height),
  }
}

/** On an enlarged display there may be less room than a window was made for. */
export function fitInto({ width, height }: Size, area: Size): Size {
  return { width: Math.min(width, area.width), height: Math.min(height, area.height) }
}

function fitsInWorkArea({ x, y }: Point, size: Size, area: Rectangle): boolean {
  return x >= area.x && y >= area.y && x + size.width <= area.x + area.width && y + size.height <= area.y + area.height
}

/** A caret has no width; a negative side is a reading that went wrong. */
function isUsableRect(rect: Rectangle | null | undefined): rect is Rectangle {
  return rect != null && rect.width >= 0 && rect.height >= 0
}
