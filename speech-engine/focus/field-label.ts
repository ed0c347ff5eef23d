import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { IN_PLACE, type Rectangle, rectangleOf } from './caret-rectangle.ts'
import { EMBEDDED } from './field-text.ts'
import { childrenOf, type Focus, has, roleOf, STATE, soon } from './focus-tracker.ts'

const FIELDS = /^(?:text|text box|entry|(?:editable )?combo box)$/
/** GTK 4 calls fields without a name after their kind. */
const KIND_OF_FIELD = /^Gtk[A-Z]/
/** The kind of a relation. */
const LABELLED_BY = 2
/** What people only read. */
const TEXTS = /^(?:label|static|heading|paragraph|section|description term|(?:table )?(?:cell|(?:row|column) header))$/
/** A label may be in another box than its field, and that box in a third. */
const BOXES = 3
const NEIGHBOURS = 30
/** Longer ones are texts of their own. */
const LONGEST = 40

const labels = new WeakMap<Accessible, Promise<string>>()

/** What a field is called, or what people see it called, which is asked once each time that it gets the focus. */
export async function nameOf(bus: AccessibilityBus, { element, states, role }: Focus): Promise<string> {
  const name = String(await bus.property(element, 'Accessible.Name'))
  if (name && !KIND_OF_FIELD.test(name)) return name
  if (!FIELDS.test(role) || has(states, STATE.multiLine)) return ''
  // The tracker makes a new element of a field that gets the focus again.
  const label = labels.get(element) ?? labelOf(bus, element)
  labels.set(element, label)
  return (await soon(label)) ?? ''
}

async function labelOf(bus: AccessibilityBus, element: Accessible): Promise<string> {
  const [relations, attributes, description] = await Promise.all([
    bus.call(element, 'Accessible.GetRelationSet').catch(() => []),
    bus.call(element, 'Accessible.GetAttributes').catch(() => []),
    // Qt's place for the text that stands in an empty field.
    bus.property(element, 'Accessible.Description').catch(() => ''),
  ])
  const related = (relations[0] ?? []) as [kind: number, others: Accessible[]][]
  const label = related.find(([kind]) => kind === LABELLED_BY)?.[1][0]
  const { 'placeholder-text': placeholder } = (attributes[0] ?? {}) as Record<string, string>
  const seen = await (label ? bus.property(label, 'Accessible.Name') : textBeside(bus, element)).catch(() => '')
  return [seen, placeholder, description].filter(Boolean).join(' ')
}

/** The text to the left of a field, else the one above it, unless something else is nearer. */
async function textBeside(bus: AccessibilityBus, element: Accessible): Promise<string> {
  const field = await rectangleOf(bus, element, IN_PLACE)
  let part = element
  for (let box = 0; field && box < BOXES; box++) {
    const parent = (await bus.property(part, 'Accessible.Parent')) as Accessible
    const parts = await childrenOf(bus, parent)
    const at = parts.findIndex(([, path]) => path === part[1])
    const others = parts.slice(Math.max(0, at - NEIGHBOURS), at + NEIGHBOURS).filter(([, path]) => path !== part[1])
    const places = await Promise.all(others.map((other) => rectangleOf(bus, other, IN_PLACE)))
    for (const distanceTo of [distanceToLeft, distanceAbove]) {
      const distances = places.map((place) => (place ? distanceTo(field, place) : Number.POSITIVE_INFINITY))
      const nearest = Math.min(...distances)
      const neighbour = Number.isFinite(nearest) && others[distances.indexOf(nearest)]
      const text = neighbour && TEXTS.test(await roleOf(bus, neighbour)) && (await textOf(bus, neighbour))
      if (text) return text
    }
    // Firefox has no elements for plain text.
    const before = (await ownText(bus, parent)).split(EMBEDDED)[at]?.trim()
    if (before) return before
    part = parent
  }
  return ''
}

function distanceToLeft(field: Rectangle, { x, y, width, height }: Rectangle): number {
  const middle = field.y + field.height / 2
  const isBeside = x + width <= field.x + 2 && y <= middle && y + height >= middle
  return isBeside ? field.x - x - width : Number.POSITIVE_INFINITY
}

function distanceAbove(field: Rectangle, { x, y, width, height }: Rectangle): number {
  const distance = field.y - y - height
  const isAbove = x < field.x + field.width && x + width > field.x && distance >= -2 && distance <= field.height
  return isAbove ? distance : Number.POSITIVE_INFINITY
}

/** Nothing of longer ones. */
async function textOf(bus: AccessibilityBus, element: Accessible): Promise<string> {
  const name = String(await bus.property(element, 'Accessible.Name').catch(() => ''))
  const text = name || (await ownText(bus, element)).replaceAll(EMBEDDED, '').trim()
  return text.length > LONGEST ? '' : text
}

async function ownText(bus: AccessibilityBus, element: Accessible): Promise<string> {
  const length = Number(await bus.property(element, 'Text.CharacterCount').catch(() => 0))
  if (!length || length > LONGEST) return ''
  const [text = ''] = await bus.call(element, 'Text.GetText', 'ii', 0, length).catch(() => [])
  return String(text)
}
