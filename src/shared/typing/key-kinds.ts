import { isModifierKeyCode, VK } from '../keys/binding.ts'

/** All that observation ever keeps of a key. */
export type KeyKind =
  | 'modifier'
  | 'shortcut'
  | 'letter'
  | 'digit'
  | 'space'
  | 'enter'
  | 'tab'
  | 'backspace'
  | 'delete'
  | 'arrow'
  | 'navigation'
  | 'function'
  | 'symbol'
  | 'ime'
  | 'other'

export interface HeldModifiers {
  ctrl: boolean
  alt: boolean
  shift: boolean
  meta: boolean
}

const TYPING_KEY_CLASSES: ReadonlySet<KeyKind> = new Set([
  'letter',
  'digit',
  'symbol',
  'space',
  'backspace',
  'delete',
  'ime',
] satisfies KeyKind[])

/** Windows virtual-key codes, first and last. */
const RANGES: readonly [first: number, last: number, kind: KeyKind][] = [
  [65, 90, 'letter'],
  [48, 57, 'digit'],
  [96, 105, 'digit'],
  [VK.Space, VK.Space, 'space'],
  [VK.Enter, VK.Enter, 'enter'],
  [VK.Tab, VK.Tab, 'tab'],
  [VK.Backspace, VK.Backspace, 'backspace'],
  [VK.Delete, VK.Delete, 'delete'],
  [37, 40, 'arrow'],
  [33, 36, 'navigation'],
  [112, 135, 'function'],
  [VK.Escape, VK.Escape, 'navigation'],
  [186, 192, 'symbol'],
  [219, 223, 'symbol'],
  [226, 226, 'symbol'],
  [229, 229, 'ime'],
]

/** Whether a key adds what it shows to the text, as far as its kind can tell. */
export function writesCharacter(kind: KeyKind): boolean {
  return kind === 'letter' || kind === 'digit' || kind === 'symbol' || kind === 'space'
}

/** Whether a key writes or removes text; Enter and Tab move on. */
export function isTypingKind(kind: KeyKind): boolean {
  return TYPING_KEY_CLASSES.has(kind)
}

export function classifyKeyStroke(code: number, { ctrl, alt, meta }: HeldModifiers): KeyKind {
  if (isModifierKeyCode(code)) return 'modifier'
  if (ctrl || alt || meta) return 'shortcut'
  return RANGES.find(([first, last]) => code >= first && code <= last)?.[2] ?? 'other'
}

/** The chords that choose a suggestion: the program's own keys, whatever the focused one shows. */
export function isSuggestionChord(code: number | null, { ctrl, alt, meta }: HeldModifiers): boolean {
  return ctrl && alt && !meta && code !== null && ([13, 32, 8].includes(code) || (code >= 37 && code <= 40))
}
