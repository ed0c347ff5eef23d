import { expect, test } from 'vitest'
import { createDefaultBindingMap } from '../../shared/keys/actions.ts'
import { kb, MouseButton, VK } from '../../shared/keys/binding.ts'
import { auditKeyBindingMap } from './audit.ts'
import { searchKeyCatalog } from './search-catalog.ts'

test('the audit names each pair of actions once, and what can never work', () => {
  const map = createDefaultBindingMap()
  expect(auditKeyBindingMap(map)).toEqual([])
  const shared = [kb(VK.F1)]
  const mouseLeft = { ...kb(MouseButton.Left), device: 'mouse' as const }
  const issues = auditKeyBindingMap({
    ...map,
    command: shared,
    caption: shared,
    'history-popup': shared,
    'screen-ocr': [mouseLeft],
  })
  expect(
    issues.map(({ kind, actionId, conflictActionIds, reasonKey }) => [kind, actionId, conflictActionIds, reasonKey]),
  ).toEqual([
    ['conflict', 'command', ['history-popup'], undefined],
    ['conflict', 'caption', ['command', 'history-popup'], undefined],
    ['invalid', 'screen-ocr', [], 'keybinding.disabled.mouseLeft'],
  ])
})

test.each([
  [' CTRL ', ['Left Ctrl', 'Right Ctrl']],
  ['thumb', ['Mouse Back', 'Mouse Forward']],
  ['option', ['Left Alt', 'Right Alt']],
  ['마우스 뒤로', ['Mouse Back']],
])('a search for %j finds %j', (query, labels) => {
  expect(searchKeyCatalog(query, { 'mouse:4': '마우스 뒤로' }).map(({ label }) => label)).toEqual(labels)
})

test.each([
  ['f1', 11],
  ['num', 16],
  ['  ', 119],
])('a search for %j finds %i keys', (query, count) => {
  expect(searchKeyCatalog(query)).toHaveLength(count)
})
