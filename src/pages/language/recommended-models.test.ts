import { expect, test } from 'vitest'
import { findInstalledVariant, isInstalled } from './recommended-models.ts'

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

test.each([
  ['phi4', true],
  ['gemma4:e4b', false],
  ['gemma4:27b', true],
])('%s is installed: %s', (name, expected) => {
  expect(isInstalled(name, [{ name: 'phi4:latest' }, { name: 'gemma4:27b' }])).toBe(expected)
})
