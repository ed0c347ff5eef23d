import { isRecord } from '../is-record.ts'
import { KEYBINDING_ACTIONS, type KeyBindingActionId, type KeyBindingMap } from './actions.ts'
import { bindingKey, type KeyBinding, MODIFIER_FLAGS, normalizeBinding } from './binding.ts'

interface DecodedBindingList {
  bindings: KeyBinding[]
  /** "normalized": usable, but not stored in this form; "repaired": nothing usable, so the defaults. */
  state: 'intact' | 'normalized' | 'repaired'
}

interface DecodedKeyBindingMap {
  map: KeyBindingMap
  repairedActions: KeyBindingActionId[]
  /** The stored value differs from `map`. */
  needsRewrite: boolean
}

/** The shape alone; whether the key may be bound is for `validateBinding` to say. */
export function isKeyBinding(value: unknown): value is KeyBinding {
  if (!isRecord(value)) return false
  return (
    (value.device === 'keyboard' || value.device === 'mouse') &&
    typeof value.code === 'number' &&
    Number.isFinite(value.code) &&
    MODIFIER_FLAGS.every((flag) => typeof value[flag] === 'boolean')
  )
}

/** The usable bindings in canonical form, each once. */
function parseBindingList(value: unknown): KeyBinding[] {
  if (!Array.isArray(value)) return []
  const distinct = new Map<string, KeyBinding>()
  for (const item of value) {
    if (!isKeyBinding(item)) continue
    const key = bindingKey(item)
    if (!distinct.has(key)) distinct.set(key, normalizeBinding(item))
  }
  return [...distinct.values()]
}

function decodeBindingList(stored: unknown, fallback: readonly KeyBinding[]): DecodedBindingList {
  if (Array.isArray(stored) && stored.length === 0) return { bindings: [], state: 'intact' }
  const bindings = parseBindingList(stored)
  if (!Array.isArray(stored) || bindings.length === 0) {
    return { bindings: fallback.map((binding) => ({ ...binding })), state: 'repaired' }
  }
  const intact =
    bindings.length === stored.length && bindings.every((binding, index) => sameStoredShape(stored[index], binding))
  return { bindings, state: intact ? 'intact' : 'normalized' }
}

/** Every reader and writer of the setting `keyBindings` goes through this, so that all see the same map. */
export function decodeKeyBindingMap(stored: unknown): DecodedKeyBindingMap {
  const record = isRecord(stored) ? stored : undefined
  const decoded = KEYBINDING_ACTIONS.map((spec) => ({
    id: spec.id,
    ...decodeBindingList(record && Object.hasOwn(record, spec.id) ? record[spec.id] : undefined, spec.defaultBindings),
  }))
  return {
    map: Object.fromEntries(decoded.map(({ id, bindings }) => [id, bindings])) as KeyBindingMap,
    repairedActions: decoded.filter(({ state }) => state === 'repaired').map(({ id }) => id),
    needsRewrite: !record || decoded.some(({ state }) => state !== 'intact'),
  }
}

function sameStoredShape(stored: unknown, binding: KeyBinding): boolean {
  return (
    isKeyBinding(stored) &&
    stored.device === binding.device &&
    stored.code === binding.code &&
    MODIFIER_FLAGS.every((flag) => stored[flag] === binding[flag])
  )
}
