import { expect, test } from 'vitest'
import { createDefaultBindingMap, type KeyBindingActionId } from '../../shared/keys/actions.ts'
import { kb, MouseButton, VK } from '../../shared/keys/binding.ts'
import { KEY_CATALOG } from '../../shared/keys/catalog.ts'
import { readMouseButton, uiohookCodeToVk, VK_TO_UIOHOOK } from '../system/key-codes.ts'
import { acceleratorsToReserve, bindingToAccelerator, suggestionCaptureAccelerators } from './accelerators.ts'

test('numbers the keys as the hook library does', async () => {
  const { UiohookKey } = await import('uiohook-napi')
  // It reports the Pause key, which its list leaves out.
  const known: Partial<Record<string, number>> = { ...UiohookKey, Pause: 0xe45 }
  const renamed: Record<string, string> = { CtrlLeft: 'Ctrl', AltLeft: 'Alt', ShiftLeft: 'Shift', MetaLeft: 'Meta' }
  const named = Object.entries(VK).map(([name, vk]): [string, number] => [
    renamed[name] ?? name.replace('Digit', ''),
    vk,
  ])
  const letters = Array.from({ length: 26 }, (_, index): [string, number] => [
    String.fromCharCode(65 + index),
    65 + index,
  ])
  const numbers = Array.from({ length: 10 }, (_, digit): [string, number][] => [
    [`${digit}`, 48 + digit],
    [`Numpad${digit}`, 96 + digit],
  ]).flat()
  const functions = Array.from({ length: 24 }, (_, index): [string, number] => [`F${index + 1}`, 112 + index])
  for (const [name, vk] of [...named, ...letters, ...numbers, ...functions]) {
    expect(VK_TO_UIOHOOK.get(vk), name).toBe(known[name])
  }
  const bindable = KEY_CATALOG.filter(({ device }) => device === 'keyboard')
  for (const { code } of bindable) expect(uiohookCodeToVk(VK_TO_UIOHOOK.get(code) ?? -1)).toBe(code)

  const hangulKey = 0x70
  const hanjaKey = 0x79
  const unknown = 0xe5d
  expect([UiohookKey.NumpadEnter, UiohookKey.NumpadArrowUp, hangulKey, hanjaKey, unknown].map(uiohookCodeToVk)).toEqual(
    [VK.Enter, VK.ArrowUp, VK.AltRight, VK.CtrlRight, null],
  )
})

test.each([0, 6, 2.5, undefined, 'x'])('%s is no mouse button', (button) => {
  expect(readMouseButton({ button })).toBeNull()
})

test.each([
  [kb(VK.Enter, { ctrl: true, alt: true }), 'win32', 'Control+Alt+Return'],
  [kb(VK.F1 + 4, { shift: true, meta: true }), 'win32', 'Shift+Super+F5'],
  [kb(VK.F24, { ctrl: true, alt: true, shift: true, meta: true }), 'darwin', 'Control+Alt+Shift+Cmd+F24'],
  [kb(VK.Backslash, { ctrl: true }), 'linux', 'Control+\\'],
  [kb(VK.AltRight, { ctrl: true }), 'win32', null],
  [kb(VK.Numpad0 + 5, { ctrl: true }), 'win32', null],
  [{ ...kb(MouseButton.Back), device: 'mouse' as const }, 'win32', null],
])('%j on %s is the accelerator %s', (binding, platform, accelerator) => {
  expect(bindingToAccelerator(binding, platform)).toBe(accelerator)
})

test('macOS reserves always, and what it reserves is not captured again', () => {
  const bindings = Object.entries(createDefaultBindingMap()).flatMap(([actionId, list]) =>
    list.map((binding) => ({ actionId: actionId as KeyBindingActionId, binding })),
  )
  const flags = { suggestionEnabled: true }
  const suggestions = ['Return', 'Space', 'Down', 'Up', 'Backspace'].map((key) => `Control+Alt+${key}`)
  const reserved = acceleratorsToReserve(bindings, { platform: 'darwin', flags })
  expect(reserved).toEqual(['Control+Shift+V', 'Control+Shift+C', ...suggestions])
  expect(acceleratorsToReserve(bindings, { platform: 'win32', flags })).toEqual([])
  expect(suggestionCaptureAccelerators(bindings, 'win32')).toEqual(suggestions)
  expect(suggestionCaptureAccelerators(bindings, 'darwin', new Set(reserved))).toEqual([])
})
