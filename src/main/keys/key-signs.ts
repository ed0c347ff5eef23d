import { causeOf } from '../../shared/errors.ts'
import { KEY_CATALOG } from '../../shared/keys/catalog.ts'
import type { KeySigns } from '../../shared/keys/display.ts'
import { getLogger } from '../system/logger.ts'
import { bindPlainCharacters } from '../system/win32/input-state.ts'

const log = getLogger('KeySigns')

const SIGN_KEYS = KEY_CATALOG.filter(({ group }) => group === 'punctuation').map(({ code }) => code)

/** Only a page can read them where the system isn't Windows. */
let signsOfPage: KeySigns = new Map()
let plainCharacter: ReturnType<typeof bindPlainCharacters> | undefined

export function setKeySigns(signs: readonly [code: number, sign: string][]): void {
  signsOfPage = new Map(signs)
}

/** What the keys for signs write now. */
export function readKeySigns(): KeySigns {
  if (process.platform !== 'win32') return signsOfPage
  try {
    plainCharacter ??= bindPlainCharacters()
    const characterOf = plainCharacter
    return new Map(SIGN_KEYS.map((code): [number, string] => [code, characterOf(code)]).filter(([, sign]) => sign))
  } catch (thrown) {
    log.warn(`What the keys write is unknown: ${causeOf(thrown)}`)
    return signsOfPage
  }
}
