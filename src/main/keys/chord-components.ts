import { type BindingDevice, type KeyBinding, selfModifierOf } from '../../shared/keys/binding.ts'

/** A released key (virtual-key code) or mouse button. */
export interface ChordComponent {
  device: BindingDevice
  code: number
}

/** Ctrl and Alt together on modifier keys alone: what typing a character with AltGr looks like at first. */
export function isAltGrShapedBinding(binding: KeyBinding): boolean {
  const own = binding.device === 'keyboard' ? selfModifierOf(binding.code) : undefined
  if (!own) return false
  return (binding.ctrl || own === 'ctrl') && (binding.alt || own === 'alt')
}

/** Left and right modifiers are one here: releasing either ends a binding that needs the modifier. */
export function isChordComponentOf(component: ChordComponent, binding: KeyBinding): boolean {
  if (component.device === binding.device && component.code === binding.code) return true
  if (component.device !== 'keyboard') return false
  const flag = selfModifierOf(component.code)
  return flag !== undefined && binding[flag]
}
