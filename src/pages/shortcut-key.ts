import { VK } from '../shared/keys/binding.ts'

/** The key that a shortcut such as Ctrl+K or Ctrl+1 names, also where the keyboard writes "л" or "&" with it. */
export function shortcutKey({ key, code, keyCode }: Pick<KeyboardEvent, 'key' | 'code' | 'keyCode'>): string {
  if (keyCode >= VK.A && keyCode <= VK.Z) return String.fromCharCode(keyCode).toLowerCase()
  if (code.startsWith('Digit')) return code.slice(-1)
  return keyCode === VK.Comma ? ',' : key
}
