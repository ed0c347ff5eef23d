import { describe, expect, test } from 'vitest'
import { createDefaultBindingMap, detectBindingConflicts, KEYBINDING_ACTIONS } from './actions.ts'
import { bindingKey, type KeyBinding, kb, MouseButton, normalizeBinding, VK } from './binding.ts'
import { KEY_CATALOG, KEY_CATALOG_GROUP_ORDER } from './catalog.ts'
import { type BindingPlatform, formatBindingSegments, joinBindingSegments } from './display.ts'
import { decodeKeyBindingMap } from './stored-map.ts'
import { validateBinding } from './validation.ts'

const mouse = (code: number, modifiers = {}): KeyBinding => ({ ...kb(code, modifiers), device: 'mouse' })

test('a modifier key is not its own modifier', () => {
  expect(normalizeBinding(kb(VK.AltRight, { ctrl: true, alt: true }))).toEqual(kb(VK.AltRight, { ctrl: true }))
  expect(
    [kb(VK.AltRight, { alt: true }), kb(86, { ctrl: true, shift: true }), mouse(4, { ctrl: true })].map(bindingKey),
  ).toEqual(['k:165:', 'k:86:CS', 'm:4:C'])
})

test('the catalogue lists 119 distinct keys in the order of its groups', () => {
  expect(new Set(KEY_CATALOG.map(({ device, code }) => `${device}:${code}`)).size).toBe(119)
  expect([...new Set(KEY_CATALOG.map(({ group }) => group))]).toEqual(KEY_CATALOG_GROUP_ORDER)
})

test.each<[KeyBinding, string | null, string | null]>([
  [kb(VK.AltRight, { alt: true }), null, null],
  [kb(67, { ctrl: true, shift: true }), null, null],
  [kb(67, { ctrl: true }), 'system-reserved', null],
  [kb(VK.Tab, { alt: true }), 'system-reserved', null],
  [kb(VK.Tab), 'modifier-required', null],
  [kb(VK.NumLock), 'modifier-required', null],
  [kb(VK.Pause), null, null],
  [kb(17), 'unknown-key', null],
  [kb(65.5, { ctrl: true }), 'unknown-key', null],
  [mouse(MouseButton.Left, { ctrl: true }), 'device-disabled', null],
  [mouse(MouseButton.Right), 'modifier-required', null],
  [mouse(MouseButton.Back), null, 'keybinding.warning.mousePassthrough'],
])('%j: refused as %s, with the warning %s', (binding, reason, warningKey) => {
  expect(validateBinding(binding)).toMatchObject({ valid: reason === null, reason, warningKey })
})

test.each<[KeyBinding | null, BindingPlatform, string]>([
  [kb(86, { ctrl: true, shift: true }), 'win32', 'Ctrl + Shift + V'],
  [kb(86, { ctrl: true, shift: true }), 'darwin', '⌃⇧V'],
  [kb(65, { meta: true, alt: true }), 'linux', 'Win + Alt + A'],
  [kb(65, { meta: true, alt: true }), 'darwin', '⌥⌘A'],
  [kb(VK.AltRight, { alt: true }), 'darwin', 'Right ⌥'],
  [kb(300), 'win32', 'Key300'],
  [null, 'win32', ''],
])('%j on %s reads %j', (binding, platform, text) => {
  const labels = formatBindingSegments(binding, platform).map(({ label }) => label)
  expect(joinBindingSegments(labels, platform)).toBe(text)
})

test.each([
  ['ö', 'Ctrl + Ö'],
  ['ß', 'Ctrl + ß'],
])('a key that writes %s reads %s', (sign, text) => {
  const segments = formatBindingSegments(kb(VK.Semicolon, { ctrl: true }), 'win32', new Map([[VK.Semicolon, sign]]))
  expect(segments.map(({ label }) => label).join(' + ')).toBe(text)
})

describe('the stored map', () => {
  const defaults = createDefaultBindingMap()

  test.each([undefined, null, [], 'text'])('falls back to the defaults for %j', (stored) => {
    expect(decodeKeyBindingMap(stored)).toEqual({
      map: defaults,
      repairedActions: KEYBINDING_ACTIONS.map(({ id }) => id),
      needsRewrite: true,
    })
  })

  test.each([
    ['an emptied action', [], [], 'intact'],
    ['an unknown member', [{ ...kb(VK.F1), label: 'F1' }], [kb(VK.F1)], 'intact'],
    ['a flag of its own key', [kb(VK.AltRight, { alt: true })], [kb(VK.AltRight)], 'normalized'],
    ['a repetition', [kb(VK.F1), kb(VK.F1)], [kb(VK.F1)], 'normalized'],
    ['one good item', [{ ...kb(VK.F1), code: '112' }, kb(VK.F1)], [kb(VK.F1)], 'normalized'],
    ['nothing usable', [{ device: 'keyboard', code: 112 }], defaults.caption, 'repaired'],
    ['a missing list', undefined, defaults.caption, 'repaired'],
  ])('decodes %s', (_, caption, bindings, state) => {
    const { map, repairedActions, needsRewrite } = decodeKeyBindingMap({ ...defaults, caption, stranger: [] })
    expect(map).toEqual({ ...defaults, caption: bindings })
    expect(repairedActions).toEqual(state === 'repaired' ? ['caption'] : [])
    expect(needsRewrite).toBe(state !== 'intact')
  })
})

test('a binding conflicts among actions of the same press kind', () => {
  const map = createDefaultBindingMap()
  const conflicts = (id: string, binding: KeyBinding) =>
    detectBindingConflicts(id, binding, map).map(({ actionId }) => actionId)
  expect(conflicts('command', kb(VK.AltRight))).toEqual(['dictation'])
  expect(conflicts('hands-free', kb(86, { ctrl: true, shift: true }))).toEqual([])
  expect(conflicts('history-popup', kb(86, { ctrl: true, shift: true }))).toEqual([])
})
