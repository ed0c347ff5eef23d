import { expect, test } from 'vitest'
import { withOwnShortcuts } from './shortcut-names.ts'

test('a Mac names shortcuts with its own key, and leaves alone what Ctrl is there too', () => {
  const texts = ['Ctrl+1', 'Strg+A alles', 'Ctrl K', 'Ctrl+Shift+Q', 'Ctrl links']
  expect(texts.map((text) => withOwnShortcuts(text, true))).toEqual([
    '⌘1',
    '⌘A alles',
    '⌘K',
    'Ctrl+Shift+Q',
    'Ctrl links',
  ])
})
