import { isRecord } from '../../shared/is-record.ts'
import { findActionSpec, type KeyBindingActionId, type KeyBindingMap } from '../../shared/keys/actions.ts'
import { bindingsEqual, type KeyBinding, kb, MODIFIER_FLAGS, normalizeBinding, VK } from '../../shared/keys/binding.ts'
import { decodeKeyBindingMap } from '../../shared/keys/stored-map.ts'
import { getLogger } from '../system/logger.ts'
import type { ConfigStore } from './config-store.ts'

const log = getLogger('ConfigService')

/** Earlier versions had one shortcut for each of these features. */
const LEGACY_SHORTCUT_ACTIONS: readonly (readonly [key: string, action: KeyBindingActionId])[] = [
  ['dictationShortcut', 'dictation'],
  ['handsFreeShortcut', 'hands-free'],
  ['commandShortcut', 'command'],
  ['captionShortcut', 'caption'],
]

const SUGGESTION_TUNING_REVISION = 7

const INITIAL_SUGGESTION_TUNING = {
  suggestionTriggerDelayMs: 300,
  suggestionMinPrefixChars: 8,
  suggestionMaxRequestsPerMinute: 12,
  suggestionDailyBudget: 500,
}

/** What revision 2 planted; whoever still has exactly these never chose them. */
const OLD_SUGGESTION_ACCEPT_DEFAULT = [kb(VK.ArrowRight, { ctrl: true, alt: true })]
const OLD_SUGGESTION_DISMISS_DEFAULT = [kb(VK.ArrowLeft, { ctrl: true, alt: true })]

export function migrateKeyBindings(store: ConfigStore): void {
  const document = store.getAll()
  const found = LEGACY_SHORTCUT_ACTIONS.flatMap(([key, action]) => {
    const shortcut = document[key]
    return isLegacyShortcut(shortcut) ? [{ key, action, shortcut }] : []
  })
  updateStoredKeyBindings(store, (map) => {
    for (const { action, shortcut } of found) {
      const { keyCode: code, ctrl, alt, shift, meta } = shortcut
      map[action] = [normalizeBinding({ device: 'keyboard', code, ctrl, alt, shift, meta })]
    }
    return found.length > 0
  })
  if (found.length === 0) return
  for (const { key } of found) store.delete(key)
  log.info(`Migrated ${found.length} legacy shortcut(s) to keyBindings`)
}

export function migrateSuggestionTuning(store: ConfigStore): void {
  const before = store.getAll()
  const revision = toNumber(before.suggestionTuningRevision ?? 0)
  if (revision >= SUGGESTION_TUNING_REVISION) return

  if (revision < 1) {
    for (const [key, value] of Object.entries(INITIAL_SUGGESTION_TUNING)) store.set(key, value)
  }
  if (revision < 2) {
    updateStoredKeyBindings(store, (map) => {
      for (const action of ['suggestion-accept', 'suggestion-next', 'suggestion-prev', 'suggestion-dismiss'] as const) {
        map[action] = defaultBindings(action)
      }
      return true
    })
  }
  if (revision < 3) store.set('suggestionRequestTimeoutMs', 8000)
  if (revision < 4) {
    store.set('suggestionTriggerDelayMs', 600)
    store.set('suggestionMaxRequestsPerMinute', 6)
  }
  if (revision < 5) migrateSuggestionOverlayBindings(store)
  if (revision < 6 && !(toNumber(before.suggestionTriggerDelayMs) >= 500)) store.set('suggestionTriggerDelayMs', 600)
  if (revision < 7 && !(toNumber(before.suggestionMaxRequestsPerMinute) >= 20)) {
    store.set('suggestionMaxRequestsPerMinute', 20)
  }

  store.set('suggestionTuningRevision', SUGGESTION_TUNING_REVISION)
  log.info(`Migrated suggestion tuning values to revision ${SUGGESTION_TUNING_REVISION}`)
}

/** Earlier versions stored this address for "none set", and never asked anyone there. */
const OLD_UNSET_SERVER = 'http://127.0.0.1:5000'

/** Also takes out what no setting reads any more. */
export function migrateOnlineServer(store: ConfigStore): void {
  if (toNumber(store.get('settingsRevision') ?? 0) >= 1) return
  if (store.get('onlineApiUrl') === OLD_UNSET_SERVER) store.set('onlineApiUrl', '')
  store.delete('hfToken')
  store.set('settingsRevision', 1)
}

function migrateSuggestionOverlayBindings(store: ConfigStore) {
  updateStoredKeyBindings(store, (map) => {
    const accept = replaceIfEqual(map, 'suggestion-accept', OLD_SUGGESTION_ACCEPT_DEFAULT)
    const dismiss = replaceIfEqual(map, 'suggestion-dismiss', OLD_SUGGESTION_DISMISS_DEFAULT)
    return accept || dismiss
  })
}

/** The one way in which a migration changes the bindings: a damaged stored map is repaired on the way. */
function updateStoredKeyBindings(store: ConfigStore, migration: (map: KeyBindingMap) => boolean) {
  const { map, repairedActions, needsRewrite } = decodeKeyBindingMap(store.get('keyBindings'))
  const changed = migration(map)
  if (repairedActions.length > 0) log.info(`Restored default key bindings for: ${repairedActions.join(', ')}`)
  if (changed || needsRewrite) store.set('keyBindings', map)
}

function replaceIfEqual(map: KeyBindingMap, action: KeyBindingActionId, old: readonly KeyBinding[]): boolean {
  const current = map[action]
  const equal =
    current.length === old.length &&
    old.every((binding, index) => {
      const other = current[index]
      return other !== undefined && bindingsEqual(binding, other)
    })
  if (equal) map[action] = defaultBindings(action)
  return equal
}

function defaultBindings(action: KeyBindingActionId): KeyBinding[] {
  return (findActionSpec(action)?.defaultBindings ?? []).map((binding) => ({ ...binding }))
}

interface LegacyShortcut {
  keyCode: number
  ctrl: boolean
  alt: boolean
  shift: boolean
  meta: boolean
}

function isLegacyShortcut(value: unknown): value is LegacyShortcut {
  return (
    isRecord(value) &&
    typeof value.keyCode === 'number' &&
    MODIFIER_FLAGS.every((flag) => typeof value[flag] === 'boolean')
  )
}

/** Earlier versions stored some numbers as text. */
function toNumber(value: unknown): number {
  return typeof value === 'object' && value !== null ? Number.NaN : Number(value)
}
