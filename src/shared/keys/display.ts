import type { TextKey } from '../texts/text-key.ts'
import { type KeyBinding, normalizeBinding } from './binding.ts'
import { findKeyCatalogEntry } from './catalog.ts'

export type BindingPlatform = 'darwin' | 'win32' | 'linux'

export interface BindingSegment {
  label: string
  /** Translation key whose text a window shows in place of `label`. */
  i18nKey?: TextKey
}

/** What the keys for signs write in the user's keyboard layout, by their codes. */
export type KeySigns = ReadonlyMap<number, string>

/** As it is printed on the key. */
export function printedSign(
  { device, code }: Pick<KeyBinding, 'device' | 'code'>,
  signs: KeySigns,
): string | undefined {
  const sign = device === 'keyboard' ? signs.get(code) : undefined
  const capital = sign?.toUpperCase()
  // That of "ß" is "SS".
  return capital?.length === sign?.length ? capital : sign
}

/** The pieces to show for a binding: modifiers first, the key last. */
export function formatBindingSegments(
  given: KeyBinding | null | undefined,
  platform: BindingPlatform,
  signs: KeySigns = new Map(),
): BindingSegment[] {
  if (!given) return []
  const binding = normalizeBinding(given)
  const mac = platform === 'darwin'
  const modifiers: (BindingSegment | false)[] = mac
    ? [
        binding.ctrl && { label: '⌃' },
        binding.alt && { label: '⌥' },
        binding.shift && { label: '⇧' },
        binding.meta && { label: '⌘' },
      ]
    : [
        binding.ctrl && { label: 'Ctrl', i18nKey: 'keybinding.key.ctrl' },
        binding.meta && { label: 'Win' },
        binding.alt && { label: 'Alt' },
        binding.shift && { label: 'Shift', i18nKey: 'keybinding.key.shift' },
      ]
  return [...modifiers.filter((segment) => segment !== false), keySegment(binding, mac, signs)]
}

/** One text from the pieces' own texts; the caller has translated them where they have an `i18nKey`. */
export function joinBindingSegments(texts: readonly string[], platform: BindingPlatform): string {
  return texts.join(platform === 'darwin' ? '' : ' + ')
}

function keySegment(binding: KeyBinding, mac: boolean, signs: KeySigns): BindingSegment {
  const sign = printedSign(binding, signs)
  if (sign) return { label: sign }
  const entry = findKeyCatalogEntry(binding.device, binding.code)
  if (!entry) return { label: `${binding.device === 'mouse' ? 'Mouse' : 'Key'}${binding.code}` }
  if (mac && entry.macLabel) return { label: entry.macLabel }
  const { label } = entry
  return entry.labelKey ? { label, i18nKey: entry.labelKey } : { label }
}
