import { causeOf } from '../../shared/errors.ts'
import { type KeyBinding, VK } from '../../shared/keys/binding.ts'
import { closeForegroundMenu } from '../system/foreground-window.ts'
import { HANGUL_KEY, virtualKeysOf } from '../system/key-codes.ts'
import { getLogger } from '../system/logger.ts'
import { isAnyKeyDown } from '../system/win32/key-state.ts'
import { sendWin32IdleKey } from '../system/win32/send-input.ts'
import { pressIdleKeyOnX11 } from '../system/x11/keys.ts'
import type { KeyBindingService } from './key-binding-service.ts'

const log = getLogger('MenuKeys')

const MENU_KEYS: readonly number[] = [VK.AltLeft, VK.AltRight, VK.MetaLeft, VK.MetaRight]
const MENU_OPENS_MS = 100

/**
 * An Alt or Win key that is pressed and released alone opens a menu, which then takes the dictated
 * text. With another key in between it doesn't.
 */
export function keepMenusClosed(keys: KeyBindingService): void {
  keys.on('triggered', ({ type, binding }) => {
    if (type !== 'pressed' || binding.device !== 'keyboard' || !MENU_KEYS.includes(binding.code)) return
    try {
      if (process.platform === 'win32') keepMenuClosedOnWindows(binding)
      else if (process.platform === 'linux') pressIdleKeyOnX11()
    } catch (thrown) {
      log.warn(`The menu key may open a menu: ${causeOf(thrown)}`)
    }
  })
}

function keepMenuClosedOnWindows({ code }: KeyBinding): void {
  sendWin32IdleKey()
  // A short press may be over before this program hears of it, and then the menu opens all the same.
  const vks = code === VK.AltRight ? virtualKeysOf(HANGUL_KEY) : [code]
  if (isAnyKeyDown(vks) === false) setTimeout(closeForegroundMenu, MENU_OPENS_MS)
}
