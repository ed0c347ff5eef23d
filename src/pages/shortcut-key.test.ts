import { expect, test } from 'vitest'
import { shortcutKey } from './shortcut-key.ts'

test.each([
  ['K', 'KeyK', 75, 'k'],
  ['л', 'KeyK', 75, 'k'],
  [',', 'KeyM', 188, ','],
  ['б', 'Comma', 188, ','],
  ['&', 'Digit1', 49, '1'],
  ['/', 'Digit2', 191, '2'],
  ['1', 'Numpad1', 97, '1'],
])('"%s" of %s, number %i, counts as "%s"', (key, code, keyCode, named) => {
  expect(shortcutKey({ key, code, keyCode })).toBe(named)
})
