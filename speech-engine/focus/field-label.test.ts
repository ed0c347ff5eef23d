import { expect, test } from 'vitest'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { nameOf } from './field-label.ts'

interface Part {
  role: string
  name?: string
  place: [x: number, y: number, width: number, height: number]
  /** The part that the program itself calls its label. */
  label?: number
  placeholder?: string
}

/** A form of these parts in one box, and how often it was asked something. */
function openForm(parts: Part[]) {
  let questions = 0
  const part = ([, path]: Accessible) => parts[Number(path)]
  const bus = {
    async call(of: Accessible, member: string) {
      questions += 1
      const asked = part(of)
      if (member === 'Accessible.GetChildren') return [parts.map((_, index) => ['form', String(index)])]
      if (member === 'Accessible.GetRoleName') return [asked?.role]
      if (member === 'Component.GetExtents') return [asked?.place ?? [0, 0, 400, 400]]
      if (member === 'Accessible.GetAttributes') return [{ 'placeholder-text': asked?.placeholder }]
      if (member === 'Accessible.GetRelationSet')
        return [asked?.label === undefined ? [] : [[2, [['form', String(asked.label)]]]]]
      throw new Error(member)
    },
    async property(of: Accessible, name: string) {
      questions += 1
      return name === 'Accessible.Parent' ? ['form', 'box'] : name === 'Accessible.Name' ? (part(of)?.name ?? '') : ''
    },
  } as unknown as AccessibilityBus
  const focus = (index: number) => ({
    element: ['form', String(index)] as const,
    states: [0, 0],
    role: parts[index]?.role ?? '',
    window: ['form', 'box'] as const,
  })
  return { bus, focus, questions: () => questions }
}

const label = (name: string, x: number, y: number): Part => ({ role: 'label', name, place: [x, y, 90, 20] })
const field = (y: number, more: Partial<Part> = {}): Part => ({ role: 'text', place: [100, y, 200, 20], ...more })

test('a field without a name is called what people see beside it, above it or in it', async () => {
  const { bus, focus } = openForm([
    field(0, { name: 'Own name' }),
    label('Benutzername', 0, 30),
    field(30, { name: 'GtkEntry' }),
    label('주민등록번호', 100, 60),
    field(85),
    field(110),
    field(140, { placeholder: 'Card number' }),
    field(170, { label: 1 }),
  ])
  const names = await Promise.all([0, 2, 4, 5, 6, 7].map((index) => nameOf(bus, focus(index))))
  expect(names).toEqual(['Own name', 'Benutzername', '주민등록번호', '', 'Card number', 'Benutzername'])
})

test('the label is asked for once while the field keeps the focus', async () => {
  const { bus, focus, questions } = openForm([label('PIN', 0, 0), field(0)])
  const focused = focus(1)
  expect(await nameOf(bus, focused)).toBe('PIN')
  const before = questions()
  expect(await nameOf(bus, focused)).toBe('PIN')
  expect(questions() - before).toBe(1)
})
