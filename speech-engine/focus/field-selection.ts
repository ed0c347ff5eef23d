import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import type { Place } from './field-text.ts'

/** Nobody says a longer text again. */
const LONGEST = 10_000

/** Behind a whole paragraph that is selected, LibreOffice has the caret and the focus in the next one. */
export async function hasSelection(bus: AccessibilityBus, element: Accessible, role: string): Promise<boolean> {
  if (await isSelectedIn(bus, element)) return true
  if (role !== 'paragraph') return false
  const parent = (await bus.property(element, 'Accessible.Parent')) as Accessible
  const [index] = await bus.call(element, 'Accessible.GetIndexInParent')
  const neighbours = [-1, 1].map(async (step) => {
    const [neighbour] = await bus.call(parent, 'Accessible.GetChildAtIndex', 'i', Number(index) + step)
    return isSelectedIn(bus, neighbour as Accessible)
  })
  const answers = await Promise.allSettled(neighbours)
  return answers.some((answer) => answer.status === 'fulfilled' && answer.value)
}

/** Where an emoji stands before it, Chromium tells another part of the text. */
export async function selectedText(bus: AccessibilityBus, { element }: Place): Promise<string> {
  const [start = 0, end = 0] = (await bus.call(element, 'Text.GetSelection', 'i', 0)).map(Number)
  if (end - start > LONGEST) return ''
  const [selected] = await bus.call(element, 'Text.GetText', 'ii', start, end)
  return String(selected)
}

async function isSelectedIn(bus: AccessibilityBus, element: Accessible): Promise<boolean> {
  return Number((await bus.call(element, 'Text.GetNSelections'))[0]) > 0
}
