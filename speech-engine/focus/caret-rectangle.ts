import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import type { Place } from './field-text.ts'

interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** Positions on the screen, not in the window. */
const ON_SCREEN = 0

export async function rectangleOf(bus: AccessibilityBus, element: Accessible): Promise<Rectangle | null> {
  const [values] = await bus.call(element, 'Component.GetExtents', 'u', ON_SCREEN).catch(() => [])
  return values ? rectangle(values as number[]) : null
}

export async function caretRectangle(bus: AccessibilityBus, place: Place): Promise<Rectangle | null> {
  const { element, position, isAfterLineBreak } = place
  const character = async (at: number) =>
    rectangle((await bus.call(element, 'Text.GetCharacterExtents', 'iu', at, ON_SCREEN)) as number[])
  const next = await character(position)
  if (next) return { ...next, width: 1 }
  // Behind the last character there is none to ask for.
  const previous = position > 0 ? await character(position - 1) : null
  if (!previous) return null
  if (!isAfterLineBreak) return { ...previous, x: previous.x + previous.width, width: 1 }
  const field = await rectangleOf(bus, element)
  return { ...previous, x: field?.x ?? previous.x, y: previous.y + previous.height, width: 1 }
}

/** Null for one that the program doesn't know: it then answers an empty one. */
function rectangle([x = 0, y = 0, width = 0, height = 0]: number[]): Rectangle | null {
  return height > 0 ? { x, y, width, height } : null
}
