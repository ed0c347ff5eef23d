import { expect, test } from 'vitest'
import { ModifierDoubt } from './modifier-flags.ts'

const LEFT_WIN = 0xe5b
const RIGHT_ALT = 0xe38
const flags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }

test('a Win key whose release the locked screen swallowed changes no shortcut', () => {
  const modifiers = new ModifierDoubt()
  const stuck = { ...flags, metaKey: true }
  expect(modifiers.correct(stuck)).toBe(stuck)
  modifiers.doubtAll()
  expect(modifiers.correct({ ...stuck, altKey: true }, RIGHT_ALT)).toEqual({ ...flags, altKey: true })
  expect(modifiers.correct(stuck, LEFT_WIN)).toEqual(stuck)
  expect(modifiers.correct(stuck)).toEqual(stuck)
})
