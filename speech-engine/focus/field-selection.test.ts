import { expect, test } from 'vitest'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { hasSelection } from './field-selection.ts'

test.each([
  ['a paragraph, selected itself', 'paragraph', [0, 1, 0], true],
  ['the one behind a selected paragraph', 'paragraph', [1, 0], true],
  ['the one before a selected paragraph', 'paragraph', [0, 0, 1], true],
  ['a paragraph far from them', 'paragraph', [0, 0, 0, 1], false],
  ['another field beside a selected one', 'text', [1, 0], false],
])('tells whether a text is selected around the caret: in %s', async (_where, role, selections, expected) => {
  const element = (name: string): Accessible => ['program', name] as unknown as Accessible
  const bus = {
    async call([, name]: Accessible, member: string, _signature?: string, at?: number) {
      if (member === 'Accessible.GetIndexInParent') return [Number(name)]
      if (member === 'Accessible.GetChildAtIndex') return [element(String(at))]
      if (selections[Number(name)] === undefined) throw new Error('no such element')
      return [selections[Number(name)]]
    },
    property: async () => element('document'),
  } as unknown as AccessibilityBus
  expect(await hasSelection(bus, element('1'), role)).toBe(expected)
})
