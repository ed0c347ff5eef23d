import { VK } from '../../shared/keys/binding.ts'
import { findKeyCatalogEntry } from '../../shared/keys/catalog.ts'

const NUMBER_ROW = [11, 2, 3, 4, 5, 6, 7, 8, 9, 10]
const LETTERS = [30, 48, 46, 32, 18, 33, 34, 35, 23, 36, 37, 38, 50, 49, 24, 25, 16, 19, 31, 20, 22, 47, 17, 45, 21, 44]
const KEYPAD = [82, 79, 80, 81, 75, 76, 77, 71, 72, 73]
const FUNCTION_KEYS = [
  59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 87, 88, 91, 92, 93, 99, 100, 101, 102, 103, 104, 105, 106, 107,
]

function from(firstVk: number, hookCodes: readonly number[]): [number, number][] {
  return hookCodes.map((code, index) => [firstVk + index, code])
}

/** Virtual-key code to the global hook's code, for every key that the hook can report. */
export const VK_TO_UIOHOOK: ReadonlyMap<number, number> = new Map([
  [VK.ShiftLeft, 0x2a],
  [VK.ShiftRight, 0x36],
  [VK.CtrlLeft, 0x1d],
  [VK.CtrlRight, 0xe1d],
  [VK.AltLeft, 0x38],
  [VK.AltRight, 0xe38],
  [VK.MetaLeft, 0xe5b],
  [VK.MetaRight, 0xe5c],
  ...from(VK.F1, FUNCTION_KEYS),
  [VK.Space, 0x39],
  [VK.Enter, 0x1c],
  [VK.Escape, 0x01],
  [VK.Backspace, 0x0e],
  [VK.Tab, 0x0f],
  [VK.CapsLock, 0x3a],
  [VK.Insert, 0xe52],
  [VK.Delete, 0xe53],
  [VK.Home, 0xe47],
  [VK.End, 0xe4f],
  [VK.PageUp, 0xe49],
  [VK.PageDown, 0xe51],
  [VK.ArrowLeft, 0xe04b],
  [VK.ArrowUp, 0xe048],
  [VK.ArrowRight, 0xe04d],
  [VK.ArrowDown, 0xe050],
  ...from(VK.A, LETTERS),
  ...from(VK.Digit0, NUMBER_ROW),
  ...from(VK.Numpad0, KEYPAD),
  [VK.NumpadMultiply, 0x37],
  [VK.NumpadAdd, 0x4e],
  [VK.NumpadSubtract, 0x4a],
  [VK.NumpadDecimal, 0x53],
  [VK.NumpadDivide, 0xe35],
  [VK.Semicolon, 0x27],
  [VK.Equal, 0x0d],
  [VK.Comma, 0x33],
  [VK.Minus, 0x0c],
  [VK.Period, 0x34],
  [VK.Slash, 0x35],
  [VK.Backquote, 0x29],
  [VK.BracketLeft, 0x1a],
  [VK.Backslash, 0x2b],
  [VK.BracketRight, 0x1b],
  [VK.Quote, 0x28],
  [VK.PrintScreen, 0xe37],
  [VK.ScrollLock, 0x46],
  [VK.Pause, 0xe45],
  [VK.NumLock, 0x45],
])

/** With a Korean layout, Windows reports the right Alt and Ctrl keys as these, under codes of their own. */
export const HANGUL_KEY = 0x70
export const HANJA_KEY = 0x79
const VK_HANGUL = 0x15
const VK_HANJA = 0x19

const UIOHOOK_TO_VK: ReadonlyMap<number, number> = new Map([
  ...[...VK_TO_UIOHOOK].map(([vk, code]): [number, number] => [code, vk]),
  [HANGUL_KEY, VK.AltRight],
  [HANJA_KEY, VK.CtrlRight],
  // The "!" of French keyboards, and the "<" beside the left Shift key.
  [0x7d, 0xdf],
  [0xe46, 0xe2],
  // Keys of the keypad that have a code of their own act as the main ones.
  [0xe1c, VK.Enter],
  [0xee4b, VK.ArrowLeft],
  [0xee48, VK.ArrowUp],
  [0xee4d, VK.ArrowRight],
  [0xee50, VK.ArrowDown],
  [0xee47, VK.Home],
  [0xee4f, VK.End],
  [0xee49, VK.PageUp],
  [0xee51, VK.PageDown],
  [0xee52, VK.Insert],
  [0xee53, VK.Delete],
])

export function uiohookCodeToVk(code: number): number | null {
  return UIOHOOK_TO_VK.get(code) ?? null
}

/** The virtual keys whose state in Windows tells of the key that the hook reports so. */
export function virtualKeysOf(code: number): number[] {
  const vk = UIOHOOK_TO_VK.get(code)
  if (vk === undefined) return []
  if (code === HANGUL_KEY) return [VK_HANGUL, vk]
  return code === HANJA_KEY ? [VK_HANJA, vk] : [vk]
}

/** The hook numbers the buttons as `MouseButton` does. */
export function readMouseButton(event: { button: unknown }): number | null {
  const { button } = event
  return typeof button === 'number' && findKeyCatalogEntry('mouse', button) ? button : null
}
