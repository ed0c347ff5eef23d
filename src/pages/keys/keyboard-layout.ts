import { VK } from '../../shared/keys/binding.ts'
import { KEY_CATALOG } from '../../shared/keys/catalog.ts'
import { desktopApi } from '../desktop-api.ts'
import { getPlatform } from './binding-text.ts'
import { publishKeySigns } from './key-signs.ts'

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

/** After a change of the layout, which nobody tells of. */
export function readKeyboardLayout(): void {
  readLayout().catch(() => undefined)
}

/**
 * Windows tells of keys by what they write. Other systems tell where they are: a German Z would be taken for the Y
 * that an American keyboard has there.
 */
async function readLayout(): Promise<void> {
  const written =
    getPlatform() === 'win32' ? undefined : await (navigator as NavigatorWithKeyboard).keyboard?.getLayoutMap()
  if (written) {
    codeOfPlace = codesIn(written)
    const codes = KEYS.map(({ place, code }): [number, number] => [code, codeOfPlace.get(place) ?? code])
    const signs = KEYS.flatMap(({ place }): [number, string][] => {
      const [code, sign] = [codeOfPlace.get(place), written.get(place)]
      return sign && code !== undefined && !isLetter(code) ? [[code, sign]] : []
    })
    await desktopApi.keybinding.setLayout({ codes, signs })
  }
  const answer = await desktopApi.keybinding.getSigns()
  if (answer.success) publishKeySigns(new Map(answer.data))
}

const isLetter = (code: number) => code >= VK.A && code <= VK.Z

/** A key whose sign no American key writes, such as ß, has a code that no other key needs: two would be one shortcut. */
function codesIn(written: ReadonlyMap<string, string>): Map<string, number> {
  const known = KEYS.flatMap(({ place, code }) => {
    const found = codeOfSign.get(written.get(place) ?? '')
    return found === undefined ? [] : [{ place, code, found }]
  })
  const codes = new Map(known.map(({ place, found }) => [place, found]))
  const freedBy = new Map(known.map(({ code, found }) => [found, code]))
  for (const { place, code } of KEYS) {
    if (codes.has(place)) continue
    let own = code
    for (let freed = freedBy.get(own); freed !== undefined; freed = freedBy.get(own)) own = freed
    codes.set(place, own)
  }
  return codes
}

export function followKeyboardLayout(): () => void {
  readKeyboardLayout()
  window.addEventListener('focus', readKeyboardLayout)
  return () => window.removeEventListener('focus', readKeyboardLayout)
}
