import { expect, test } from 'vitest'
import { MacButtons } from './mac-buttons.ts'

const LEFT_CMD = 0xe5b
const RIGHT_CMD = 0xe5c
const none = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
const cmd = { ...none, metaKey: true }

test.each([
  ['a side button', 4, [cmd, none], none],
  ['the middle button', 3, [none, none], none],
  ['a side button with the right Cmd key', 4, [cmd, cmd], cmd, RIGHT_CMD],
  ['a side button with the left Cmd key', 5, [cmd, none], cmd, LEFT_CMD],
])('%s goes down and up, and is no Cmd key', (_, button, said, meant, keycode?: number) => {
  const buttons = new MacButtons()
  if (keycode) buttons.correct('keydown', { ...cmd, keycode })
  const heard = said.map((flags) => buttons.correct('mousedown', { ...flags, button }))
  expect(heard).toEqual([
    { name: 'mousedown', event: { ...meant, button } },
    { name: 'mouseup', event: { ...meant, button } },
  ])
})

test('a side button whose release was lost goes down again', () => {
  const buttons = new MacButtons()
  const press = () => buttons.correct('mousedown', { ...cmd, button: 4 }).name
  expect([press(), press()]).toEqual(['mousedown', 'mousedown'])
})
