import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import type { Place } from './field-text.ts'

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** How a program is asked for positions, and what is added to its answers. */
interface Positions {
  relativeTo: typeof ON_SCREEN | typeof IN_WINDOW
  x: number
  y: number
  /** In the display's pixels; other programs leave out by what whole number the desktop enlarges them. */
  areEnlarged?: boolean
}

const ON_SCREEN = 0
const IN_WINDOW = 1
const AS_TOLD: Positions = { relativeTo: ON_SCREEN, x: 0, y: 0 }
/** Browsers, and programs that are made of pages. */
const TELLS_PIXELS = /^(?:Chromium|Gecko)$/
export const IN_PLACE: Positions = { relativeTo: IN_WINDOW, x: 0, y: 0 }

/**
 * LibreOffice forgets the title bar when it tells where on the screen a text is. Within its window, which is GTK's, it
 * is right, as all programs with such windows are.
 */
export async function positionsIn(bus: AccessibilityBus, window: Accessible): Promise<Positions> {
  const program = [window[0], '/org/a11y/atspi/accessible/root'] as const
  const toolkit = await bus.property(program, 'Application.ToolkitName').catch(() => '')
  if (toolkit !== 'gtk') return { ...AS_TOLD, areEnlarged: TELLS_PIXELS.test(String(toolkit)) }
  const [outer, inner] = await Promise.all([rectangleOf(bus, window), rectangleOf(bus, window, IN_PLACE)])
  if (!outer || !inner) return AS_TOLD
  return { relativeTo: IN_WINDOW, x: outer.x - inner.x, y: outer.y - inner.y }
}

export async function rectangleOf(
  bus: AccessibilityBus,
  element: Accessible,
  positions = AS_TOLD,
): Promise<Rectangle | null> {
  const [values] = await bus.call(element, 'Component.GetExtents', 'u', positions.relativeTo).catch(() => [])
  return values ? rectangle(values as number[], positions) : null
}

export async function caretRectangle(
  bus: AccessibilityBus,
  place: Place,
  positions: Positions,
): Promise<Rectangle | null> {
  const { element, position, isAfterLineBreak } = place
  const character = async (at: number) =>
    rectangle(
      (await bus.call(element, 'Text.GetCharacterExtents', 'iu', at, positions.relativeTo)) as number[],
      positions,
    )
  const next = await character(position)
  if (next) return { ...next, width: 1 }
  // Behind the last character there is none to ask for.
  const previous = position > 0 ? await character(position - 1) : null
  if (!previous) return null
  if (!isAfterLineBreak) return { ...previous, x: previous.x + previous.width, width: 1 }
  const field = await rectangleOf(bus, element, positions)
  return { ...previous, x: field?.x ?? previous.x, y: previous.y + previous.height, width: 1 }
}

/** Kate tells none. */
const USUAL_HEIGHT = 18

/** Null for one that the program doesn't know: it then answers an empty one. */
function rectangle([x = 0, y = 0, width = 0, height = 0]: number[], from: Positions): Rectangle | null {
  if (height < 0 || (height === 0 && width <= 0)) return null
  return { x: x + from.x, y: y + from.y, width, height: height || USUAL_HEIGHT }
}
