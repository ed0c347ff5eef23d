import { VK } from '../../shared/keys/binding.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'
import { uiohookCodeToVk } from '../system/key-codes.ts'
import { getKeyBindingService } from './key-binding-service.ts'

/**
 * Escape alone can't be a key binding, because every program needs it; who acts on it must have reason to. The key
 * that is held to dictate may be a modifier, and leaves it plain.
 */
export function onPlainEscape(action: () => void): () => void {
  return onGlobalInput('keydown', ({ keycode, ctrlKey, altKey, shiftKey, metaKey }) => {
    if (uiohookCodeToVk(keycode) !== VK.Escape) return
    if (!(ctrlKey || altKey || shiftKey || metaKey) || getKeyBindingService().isHolding) action()
  })
}
