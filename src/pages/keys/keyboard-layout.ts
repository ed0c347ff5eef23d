import { VK } from '../../shared/keys/binding.ts'
import { KEY_CATALOG } from '../../shared/keys/catalog.ts'
import { desktopApi } from '../desktop-api.ts'
import { getPlatform } from './binding-text.ts'

type NavigatorWithKeyboard = Navigator & { keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> } }

/** The keys that lie elsewhere in other layouts: what each writes on an American keyboard, and its place there. */
const KEYS = KEY_CATALOG.filter(({ group }) => group === 'letter' || group === 'punctuation').map(
  ({ code, label }) => ({
    code,
    sign: label.toLowerCase(),
    place: Object.entries(VK).find(([name, vk]) => vk === code && name.length > 1)?.[0] ?? `Key${label}`,
  }),
)
const codeOfSign = new Map(KEYS.map(({ sign, code }) => [sign, code]))

let codeOfPlace: ReadonlyMap<string, number> = new Map()

/** The code of the key at a place, as the browser names it; undefined where the browser's own code is right. */
export function codeInLayout(place: string): number | undefined {
  return codeOfPlace.get(place)
}

/**
 * Windows tells of keys by what they write. Other systems tell where they are: a German Z would be taken for the Y
 * that an American keyboard has there.
 */
export function readKeyboardLayout(): void {
  if (getPlatform() !== 'win32') readLayout().catch(() => undefined)
}

async function readLayout(): Promise<void> {
  const signs = await (navigator as NavigatorWithKeyboard).keyboard?.getLayoutMap()
  if (!signs) return
  codeOfPlace = new Map(KEYS.map(({ place, code }) => [place, codeOfSign.get(signs.get(place) ?? '') ?? code]))
  await desktopApi.keybinding.setLayout({
    codes: KEYS.map(({ place, code }) => [code, codeOfPlace.get(place) ?? code]),
  })
}

export function followKeyboardLayout(): () => void {
  readKeyboardLayout()
  window.addEventListener('focus', readKeyboardLayout)
  return () => window.removeEventListener('focus', readKeyboardLayout)
}
