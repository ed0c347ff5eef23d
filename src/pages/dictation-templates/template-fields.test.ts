import { expect, test } from 'vitest'
import { newTemplateField } from './template-fields.ts'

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
