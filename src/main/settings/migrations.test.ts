import { expect, test } from 'vitest'
import { createDefaultBindingMap } from '../../shared/keys/actions.ts'
import { kb, VK } from '../../shared/keys/binding.ts'
import { type ConfigDocument, createConfigStore, defaultDocument } from './config-store.ts'
import { migrateKeyBindings, migrateOnlineServer, migrateSuggestionTuning } from './migrations.ts'

function migrate(document: ConfigDocument): ConfigDocument {
  const store = createConfigStore({ ...defaultDocument(), ...document })
  migrateKeyBindings(store)
  migrateSuggestionTuning(store)
  migrateOnlineServer(store)
  return store.getAll()
}

test.each([
  ['a new document', {}, 600, 20],
  [
    'revision 3 with the old values',
    { suggestionTuningRevision: 3, suggestionTriggerDelayMs: 300, suggestionMaxRequestsPerMinute: 12 },
    600,
    20,
  ],
  ['revision 3 with a rate of its own', { suggestionTuningRevision: 3, suggestionMaxRequestsPerMinute: 25 }, 600, 6],
  ['revision 5 with chosen values', { suggestionTriggerDelayMs: 900, suggestionMaxRequestsPerMinute: '30' }, 900, '30'],
  ['an unreadable revision', { suggestionTuningRevision: 'x', suggestionTriggerDelayMs: 1 }, 1, 20],
  ['an up-to-date document', { suggestionTuningRevision: 7, suggestionTriggerDelayMs: 1 }, 1, 20],
])('suggestion tuning of %s', (_, document, delay, rate) => {
  expect(migrate(document)).toMatchObject({
    suggestionTuningRevision: 7,
    suggestionTriggerDelayMs: delay,
    suggestionMaxRequestsPerMinute: rate,
  })
})

test('planted suggestion shortcuts move on, chosen ones stay', () => {
  const planted = kb(VK.ArrowRight, { ctrl: true, alt: true })
  const defaults = createDefaultBindingMap()
  const accepting = (bindings: unknown[]) =>
    migrate({ suggestionTuningRevision: 4, keyBindings: { ...defaults, 'suggestion-accept': bindings } }).keyBindings
  expect(accepting([planted])).toEqual(defaults)
  expect(accepting([planted, kb(VK.End)])).toEqual({ ...defaults, 'suggestion-accept': [planted, kb(VK.End)] })
})

test('a shortcut of an earlier version becomes its action’s only binding', () => {
  const altRight = { keyCode: VK.AltRight, ctrl: false, alt: true, shift: false, meta: false, label: 'Right Alt' }
  const { meta, ...incomplete } = altRight
  const migrated = migrate({ dictationShortcut: altRight, captionShortcut: incomplete })
  expect(migrated.keyBindings).toEqual({ ...createDefaultBindingMap(), dictation: [kb(VK.AltRight)] })
  expect(migrated).not.toHaveProperty('dictationShortcut')
  expect(migrated.captionShortcut).toEqual(incomplete)
})

test('the address that stood for no server is none, until the user sets it', () => {
  const address = 'http://127.0.0.1:5000'
  const migrated = migrate({ onlineApiUrl: address })
  expect(migrated.onlineApiUrl).toBe('')
  expect(migrate({ ...migrated, onlineApiUrl: address }).onlineApiUrl).toBe(address)
  expect(migrate({ onlineApiUrl: 'https://mine.example' }).onlineApiUrl).toBe('https://mine.example')
})
