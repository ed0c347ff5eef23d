import { expect, test } from 'vitest'
import { findInstalledVariant } from './recommended-models.ts'

test.each([
  ['phi4', ['phi4-mini:latest'], undefined],
  ['phi4', ['phi4-mini:latest', 'phi4:latest'], 'phi4:latest'],
  ['gemma4:e4b', ['gemma4:27b', 'gemma4:e4b'], 'gemma4:e4b'],
  ['gemma4:e4b', ['gemma4:27b'], 'gemma4:27b'],
])('%s among %j is %s', (id, names, found) => {
  expect(
    findInstalledVariant(
      id,
      names.map((name) => ({ name })),
    ),
  ).toBe(found)
})
