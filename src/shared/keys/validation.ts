import type { TextKey } from '../texts/text-key.ts'
import { bindingKey, hasModifier, type KeyBinding, kb, normalizeBinding, VK } from './binding.ts'
import { findKeyCatalogEntry } from './catalog.ts'

export interface BindingValidation {
  valid: boolean
  reason: 'unknown-key' | 'device-disabled' | 'system-reserved' | 'modifier-required' | null
  /** Translation key of the reason. */
  reasonKey: TextKey | null
  /** Translation key of a warning; only with a valid binding. */
  warningKey: TextKey | null
}

/** Taken by every desktop or every editor; refused with exactly these modifiers. */
const RESERVED_COMBOS: readonly KeyBinding[] = Object.freeze([
  ...[...'CVXZASW'].map((letter) => kb(letter.charCodeAt(0), { ctrl: true })),
  kb(VK.F1 + 3, { alt: true }),
  kb(VK.Tab, { alt: true }),
  kb(VK.Escape, { ctrl: true, alt: true }),
  kb(VK.Delete, { ctrl: true, alt: true }),
])

const RESERVED_KEYS: ReadonlySet<string> = new Set(RESERVED_COMBOS.map(bindingKey))

/** The one rule by which recording, picking, storing and the audit decide. */
export function validateBinding(given: KeyBinding): BindingValidation {
  const binding = normalizeBinding(given)
  const entry = findKeyCatalogEntry(binding.device, binding.code)
  if (!entry) return refused('unknown-key', 'keybinding.reject.unknownKey')
  if (entry.disabledReasonKey) return refused('device-disabled', entry.disabledReasonKey)
  if (RESERVED_KEYS.has(bindingKey(binding))) return refused('system-reserved', 'keybinding.reject.systemReserved')
  if (entry.requiresModifier && !hasModifier(binding)) {
    return refused('modifier-required', 'keybinding.reject.modifierRequired')
  }
  return { valid: true, reason: null, reasonKey: null, warningKey: entry.passthroughWarningKey ?? null }
}

function refused(reason: NonNullable<BindingValidation['reason']>, reasonKey: TextKey): BindingValidation {
  return { valid: false, reason, reasonKey, warningKey: null }
}
