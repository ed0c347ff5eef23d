import { VK } from '../../shared/keys/binding.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'
import { uiohookCodeToVk } from '../system/key-codes.ts'

/** Escape alone can't be a key binding, because every program needs it; who acts on it must have reason to. */
export function onPlainEscape(action: () => void): () => void {
  return onGlobalInput('keydown', ({ keycode, ctrlKey, altKey, shiftKey, metaKey }) => {
    if (ctrlKey || altKey || shiftKey || metaKey) return
    if (uiohookCodeToVk(keycode) === VK.Escape) action()
  })
}
