import { VK } from '../../keys/binding.ts'

const SHIFTED_DIGITS = ')!@#$%^&*('
/** The punctuation keys of a US keyboard by virtual-key code, without and with Shift. */
const PUNCTUATION: ReadonlyMap<number, string> = new Map([
  [VK.Semicolon, ';:'],
  [VK.Equal, '=+'],
  [VK.Comma, ',<'],
  [VK.Minus, '-_'],
  [VK.Period, '.>'],
  [VK.Slash, '/?'],
  [VK.Backquote, '`~'],
  [VK.BracketLeft, '[{'],
  [VK.Backslash, '\\|'],
  [VK.BracketRight, ']}'],
  [VK.Quote, '\'"'],
])

export function isLetterKey(code: number): boolean {
  return code >= VK.A && code <= VK.Z
}

/** What a key writes in English mode; null for keys that write nothing. */
export function vkToPrintableChar(code: number, shift: boolean): string | null {
  if (isLetterKey(code)) return String.fromCharCode(shift ? code : code + 32)
  if (code >= VK.Digit0 && code <= VK.Digit9) {
    return shift ? SHIFTED_DIGITS.charAt(code - VK.Digit0) : String.fromCharCode(code)
  }
  if (code >= VK.Numpad0 && code <= VK.Numpad9) return String(code - VK.Numpad0)
  return PUNCTUATION.get(code)?.charAt(shift ? 1 : 0) ?? null
}
