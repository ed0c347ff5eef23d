import { expect, test } from 'vitest'
import { MacButtons } from './mac-buttons.ts'

test('a side button on a Mac goes down and up, and is no Cmd key', () => {
  const buttons = new MacButtons()
  const none = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
  const heard = [{ ...none, metaKey: true }, none].map((flags) => buttons.correct('mousedown', { ...flags, button: 4 }))
  expect(heard).toEqual([
    { name: 'mousedown', event: { ...none, button: 4 } },
    { name: 'mouseup', event: { ...none, button: 4 } },
  ])
})
