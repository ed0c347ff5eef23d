import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'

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

async function isSelectedIn(bus: AccessibilityBus, element: Accessible): Promise<boolean> {
  return Number((await bus.call(element, 'Text.GetNSelections'))[0]) > 0
}
