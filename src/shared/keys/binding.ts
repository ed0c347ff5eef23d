export type BindingDevice = 'keyboard' | 'mouse'

/**
 * A key or mouse button with the modifiers that are held with it. Keys carry Windows virtual-key
 * codes on every platform; the numbering of the global hook is translated at the edge and never stored.
 */
export interface KeyBinding {
  device: BindingDevice
  code: number
  ctrl: boolean
  alt: boolean
  shift: boolean
  meta: boolean
}

export type ModifierFlag = 'ctrl' | 'alt' | 'shift' | 'meta'
export const MODIFIER_FLAGS: readonly ModifierFlag[] = ['ctrl', 'alt', 'shift', 'meta']

export const MouseButton = { Left: 1, Right: 2, Middle: 3, Back: 4, Forward: 5 } as const

/** Digits, letters, keypad digits and function keys are contiguous runs; only their ends are named. */
export const VK = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Pause: 19,
  CapsLock: 20,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  PrintScreen: 44,
  Insert: 45,
  Delete: 46,
  Digit0: 48,
  Digit9: 57,
  A: 65,
  V: 86,
  Z: 90,
  MetaLeft: 91,
  MetaRight: 92,
  Numpad0: 96,
  Numpad9: 105,
  NumpadMultiply: 106,
  NumpadAdd: 107,
  NumpadSubtract: 109,
  NumpadDecimal: 110,
  NumpadDivide: 111,
  F1: 112,
  F24: 135,
  NumLock: 144,
  ScrollLock: 145,
  ShiftLeft: 160,
  ShiftRight: 161,
  CtrlLeft: 162,
  CtrlRight: 163,
  AltLeft: 164,
  AltRight: 165,
  Semicolon: 186,
  Equal: 187,
  Comma: 188,
  Minus: 189,
  Period: 190,
  Slash: 191,
  Backquote: 192,
  BracketLeft: 219,
  Backslash: 220,
  BracketRight: 221,
  Quote: 222,
} as const

/** 16 to 18 are the codes without a side that a page's keyboard event reports. */
const OWN_FLAGS = new Map<number, ModifierFlag>([
  [16, 'shift'],
  [VK.ShiftLeft, 'shift'],
  [VK.ShiftRight, 'shift'],
  [17, 'ctrl'],
  [VK.CtrlLeft, 'ctrl'],
  [VK.CtrlRight, 'ctrl'],
  [18, 'alt'],
  [VK.AltLeft, 'alt'],
  [VK.AltRight, 'alt'],
  [VK.MetaLeft, 'meta'],
  [VK.MetaRight, 'meta'],
])

export function isModifierKeyCode(code: number): boolean {
  return OWN_FLAGS.has(code)
}

/** The flag that holding this key turns on. */
export function selfModifierOf(code: number): ModifierFlag | undefined {
  return OWN_FLAGS.get(code)
}

/** A keyboard binding; modifiers not given are off. */
export function kb(code: number, modifiers: Partial<Record<ModifierFlag, boolean>> = {}): KeyBinding {
  return {
    device: 'keyboard',
    code,
    ctrl: modifiers.ctrl === true,
    alt: modifiers.alt === true,
    shift: modifiers.shift === true,
    meta: modifiers.meta === true,
  }
}

/** The canonical form: a modifier key doesn't count as its own modifier, although the hook reports it so. */
export function normalizeBinding(binding: KeyBinding): KeyBinding {
  const { code, ctrl, alt, shift, meta } = binding
  const normalized: KeyBinding = {
    device: binding.device === 'mouse' ? 'mouse' : 'keyboard',
    code,
    ctrl,
    alt,
    shift,
    meta,
  }
  const own = normalized.device === 'keyboard' ? selfModifierOf(code) : undefined
  if (own) normalized[own] = false
  return normalized
}

/** The text by which bindings are compared and by which every table of them is keyed. */
export function bindingKey(binding: KeyBinding): string {
  const { device, code, ctrl, alt, shift, meta } = normalizeBinding(binding)
  return `${device === 'mouse' ? 'm' : 'k'}:${code}:${ctrl ? 'C' : ''}${alt ? 'A' : ''}${shift ? 'S' : ''}${meta ? 'M' : ''}`
}

export function bindingsEqual(a: KeyBinding, b: KeyBinding): boolean {
  return bindingKey(a) === bindingKey(b)
}

export function hasModifier(binding: KeyBinding): boolean {
  const { ctrl, alt, shift, meta } = normalizeBinding(binding)
  return ctrl || alt || shift || meta
}
