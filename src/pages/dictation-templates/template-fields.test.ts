import { expect, test } from 'vitest'
import { addPlaceholder, newTemplateField, removePlaceholder, renamePlaceholders } from './template-fields.ts'

test.each([
  [[], 'field1'],
  [['field1', 'field3'], 'field4'],
  [['subject', 'field007', 'field9x', 'Field12'], 'field8'],
])('after %j comes %s', (ids, next) => {
  expect(
    newTemplateField(
      ids.map((id) => ({ id })),
      (key) => key,
    ).id,
  ).toBe(next)
})

test('the output format follows the fields', () => {
  const names = new Map([
    ['field1', 'to'],
    ['to', 'what'],
  ])
  const renamed = renamePlaceholders('Dear {{field1}},\n{{to}}\n{{other}}', names)
  expect(renamed).toBe('Dear {{to}},\n{{what}}\n{{other}}')
  expect(addPlaceholder('{{to}}', 'field2')).toBe('{{to}}\n{{field2}}')
  expect(removePlaceholder('Dear {{to}},\n{{to}}\nBye', 'to')).toBe('Dear ,\nBye')
})
