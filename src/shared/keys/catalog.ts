import type { TextKey } from '../texts/text-key.ts'
import { type BindingDevice, MouseButton, VK } from './binding.ts'

type KeyCatalogGroup =
  | 'mouse'
  | 'modifier'
  | 'function'
  | 'letter'
  | 'digit'
  | 'navigation'
  | 'editing'
  | 'numpad'
  | 'punctuation'
  | 'system'

/** One key or button that may be bound. */
export interface KeyCatalogEntry {
  readonly device: BindingDevice
  readonly code: number
  readonly group: KeyCatalogGroup
  readonly label: string
  readonly macLabel?: string
  /** Translation key whose text replaces `label` in a window. */
  readonly labelKey?: TextKey
  /** Lower-case search words. */
  readonly aliases: readonly string[]
  readonly requiresModifier: boolean
  /** The key can never be bound; translation key of the reason. */
  readonly disabledReasonKey?: TextKey
  /** Translation key of a warning that a valid binding carries. */
  readonly passthroughWarningKey?: TextKey
}

export const KEY_CATALOG_GROUP_ORDER: readonly KeyCatalogGroup[] = Object.freeze([
  'mouse',
  'modifier',
  'function',
  'letter',
  'digit',
  'navigation',
  'editing',
  'numpad',
  'punctuation',
  'system',
])

export const KEY_CATALOG_GROUP_LABEL_KEYS = Object.freeze(
  Object.fromEntries(KEY_CATALOG_GROUP_ORDER.map((group) => [group, `keybinding.group.${group}`])),
) as Readonly<Record<KeyCatalogGroup, TextKey>>

/** Keyboards print them in their own language, Macs' as signs. */
const PRINTED: Readonly<Record<number, TextKey>> = {
  [VK.Insert]: 'keybinding.key.insert',
  [VK.Delete]: 'keybinding.key.delete',
  [VK.Home]: 'keybinding.key.home',
  [VK.End]: 'keybinding.key.end',
  [VK.PageUp]: 'keybinding.key.pageUp',
  [VK.PageDown]: 'keybinding.key.pageDown',
  [VK.Space]: 'keybinding.key.space',
  [VK.PrintScreen]: 'keybinding.key.printScreen',
  [VK.ScrollLock]: 'keybinding.key.scrollLock',
}

function key(
  group: KeyCatalogGroup,
  requiresModifier: boolean,
  code: number,
  label: string,
  aliases: readonly string[],
  macLabel?: string,
): KeyCatalogEntry {
  const labelKey = PRINTED[code]
  return {
    device: 'keyboard',
    code,
    group,
    label,
    ...(labelKey && { labelKey }),
    ...(macLabel === undefined ? {} : { macLabel }),
    aliases,
    requiresModifier,
  }
}

const MODIFIERS = {
  Ctrl: { Left: VK.CtrlLeft, Right: VK.CtrlRight, macSign: '⌃', aliases: ['control'] },
  Alt: { Left: VK.AltLeft, Right: VK.AltRight, macSign: '⌥', aliases: ['option'] },
  Shift: { Left: VK.ShiftLeft, Right: VK.ShiftRight, macSign: '⇧', aliases: [] },
  Win: { Left: VK.MetaLeft, Right: VK.MetaRight, macSign: '⌘', aliases: ['command', 'super'] },
}

/** Keyboards name them in their own way: a Korean one has no "Right Alt". */
function modifier(side: 'Left' | 'Right', name: keyof typeof MODIFIERS): KeyCatalogEntry {
  const { [side]: code, macSign, aliases } = MODIFIERS[name]
  const word = name.toLowerCase() as Lowercase<typeof name>
  const words = [`${side}${word}`, `${side.charAt(0)}${word}`].map((alias) => alias.toLowerCase())
  if (code === VK.AltRight) words.push('altgr')
  return {
    ...key('modifier', false, code, `${side} ${name}`, [...words, ...aliases], `${side} ${macSign}`),
    labelKey: `keybinding.key.${word}${side}`,
  }
}

/** The hook can't swallow a click, so the button's own action happens as well: hence the warning. */
function mouse(
  name: keyof typeof MouseButton,
  requiresModifier: boolean,
  aliases: readonly string[],
  disabled = false,
): KeyCatalogEntry {
  const word = name.toLowerCase() as Lowercase<typeof name>
  return {
    device: 'mouse',
    code: MouseButton[name],
    group: 'mouse',
    label: `Mouse ${name}`,
    labelKey: `keybinding.mouse.${word}`,
    aliases,
    requiresModifier,
    ...(disabled
      ? { disabledReasonKey: 'keybinding.disabled.mouseLeft' }
      : { passthroughWarningKey: 'keybinding.warning.mousePassthrough' }),
  }
}

function run<Entry>(length: number, entry: (index: number) => Entry): Entry[] {
  return Array.from({ length }, (_, index) => entry(index))
}

function entries(
  group: KeyCatalogGroup,
  requiresModifier: boolean,
  rows: readonly (readonly [code: number, label: string, aliases: string, macLabel?: string])[],
): KeyCatalogEntry[] {
  return rows.map(([code, label, aliases, macLabel]) =>
    key(group, requiresModifier, code, label, aliases.split(' '), macLabel),
  )
}

export const KEY_CATALOG: readonly KeyCatalogEntry[] = Object.freeze(
  [
    mouse('Left', true, ['mouseleft', 'leftclick', 'lmb', 'mb1'], true),
    mouse('Right', true, ['mouseright', 'rightclick', 'rmb', 'mb2']),
    mouse('Middle', true, ['mousemiddle', 'middleclick', 'mmb', 'mb3', 'wheelclick']),
    mouse('Back', false, ['mouseback', 'mouse4', 'mb4', 'xbutton1', 'thumb']),
    mouse('Forward', false, ['mouseforward', 'mouse5', 'mb5', 'xbutton2', 'thumb']),
    ...(['Ctrl', 'Alt', 'Shift', 'Win'] as const).flatMap((name) => [modifier('Left', name), modifier('Right', name)]),
    ...run(24, (index) =>
      key('function', false, VK.F1 + index, `F${index + 1}`, [`f${index + 1}`, `function${index + 1}`]),
    ),
    ...run(26, (index) => {
      const letter = String.fromCharCode(VK.A + index)
      return key('letter', true, VK.A + index, letter, [letter.toLowerCase()])
    }),
    ...run(10, (digit) => key('digit', true, VK.Digit0 + digit, `${digit}`, [`${digit}`, `digit${digit}`])),
    ...entries('navigation', true, [
      [VK.Insert, 'Insert', 'insert ins'],
      [VK.Delete, 'Delete', 'delete del', '⌦'],
      [VK.Home, 'Home', 'home'],
      [VK.End, 'End', 'end'],
      [VK.PageUp, 'PgUp', 'pageup pgup'],
      [VK.PageDown, 'PgDn', 'pagedown pgdn'],
      [VK.ArrowLeft, '←', 'left arrowleft'],
      [VK.ArrowUp, '↑', 'up arrowup'],
      [VK.ArrowRight, '→', 'right arrowright'],
      [VK.ArrowDown, '↓', 'down arrowdown'],
    ]),
    ...entries('editing', true, [
      [VK.Space, 'Space', 'space spacebar'],
      [VK.Enter, 'Enter', 'enter return', '↩'],
      [VK.Tab, 'Tab', 'tab'],
      [VK.Backspace, 'Backspace', 'backspace', '⌫'],
      [VK.Escape, 'Esc', 'esc escape'],
      [VK.CapsLock, 'CapsLock', 'capslock caps'],
    ]),
    ...run(10, (digit) =>
      key('numpad', true, VK.Numpad0 + digit, `Num${digit}`, [`num${digit}`, `numpad${digit}`, `keypad${digit}`]),
    ),
    ...entries('numpad', true, [
      [VK.NumpadDivide, 'Num/', 'numdivide numpaddivide'],
      [VK.NumpadMultiply, 'Num*', 'nummultiply numpadmultiply'],
      [VK.NumpadSubtract, 'Num-', 'numsubtract numpadminus'],
      [VK.NumpadAdd, 'Num+', 'numadd numpadplus'],
      [VK.NumpadDecimal, 'Num.', 'numdecimal numpaddot'],
    ]),
    ...entries('punctuation', true, [
      [VK.Semicolon, ';', 'semicolon'],
      [VK.Equal, '=', 'equal plus'],
      [VK.Comma, ',', 'comma'],
      [VK.Minus, '-', 'minus dash hyphen'],
      [VK.Period, '.', 'period dot'],
      [VK.Slash, '/', 'slash'],
      [VK.Backquote, '`', 'backquote grave tilde'],
      [VK.BracketLeft, '[', 'bracketleft'],
      [VK.Backslash, '\\', 'backslash'],
      [VK.BracketRight, ']', 'bracketright'],
      [VK.Quote, "'", 'quote apostrophe'],
    ]),
    ...entries('system', false, [
      [VK.PrintScreen, 'PrtSc', 'printscreen prtsc'],
      [VK.ScrollLock, 'ScrLk', 'scrolllock scrlk'],
      [VK.Pause, 'Pause', 'pause break'],
    ]),
    key('system', true, VK.NumLock, 'NumLock', ['numlock']),
  ].map((entry) => Object.freeze(entry)),
)

function catalogKey(entry: { device: BindingDevice; code: number }): string {
  return `${entry.device}:${entry.code}`
}

const CATALOG_INDEX = new Map(KEY_CATALOG.map((entry) => [catalogKey(entry), entry]))

export function findKeyCatalogEntry(device: BindingDevice, code: number): KeyCatalogEntry | undefined {
  return CATALOG_INDEX.get(catalogKey({ device, code }))
}
