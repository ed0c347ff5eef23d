import {
  type BindingDevice,
  isModifierKeyCode,
  type KeyBinding,
  kb,
  MODIFIER_FLAGS,
  type ModifierFlag,
  normalizeBinding,
} from '../../shared/keys/binding.ts'

/** A released key (virtual-key code) or mouse button. */
export interface ChordComponent {
  device: BindingDevice
  code: number
}

/** The modifier flag that a key turns on: the one that normalisation takes away from it. */
function modifierFlagOfKeyCode(vk: number): ModifierFlag | null {
  const normalized = normalizeBinding(kb(vk, { ctrl: true, alt: true, shift: true, meta: true }))
  return MODIFIER_FLAGS.find((flag) => !normalized[flag]) ?? null
}

/** Ctrl and Alt together on modifier keys alone: what typing a character with AltGr looks like at first. */
export function isAltGrShapedBinding(binding: KeyBinding): boolean {
  if (binding.device !== 'keyboard' || !isModifierKeyCode(binding.code)) return false
  const own = modifierFlagOfKeyCode(binding.code)
  return (binding.ctrl || own === 'ctrl') && (binding.alt || own === 'alt')
}

/** Left and right modifiers are one here: releasing either ends a binding that needs the modifier. */
export function isChordComponentOf(component: ChordComponent, binding: KeyBinding): boolean {
  if (component.device === binding.device && component.code === binding.code) return true
  if (component.device !== 'keyboard') return false
  const flag = modifierFlagOfKeyCode(component.code)
  return flag !== null && binding[flag]
}

export function toReleasedComponent(component: number | ChordComponent | null | undefined): ChordComponent | null {
  if (component === null || component === undefined) return null
  return typeof component === 'number' ? { device: 'keyboard', code: component } : component
}
