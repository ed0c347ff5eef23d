import type { KeyBindingActionId } from '../../shared/keys/actions.ts'

/** Whether a shortcut would do anything; the settings offer no others. */
export function hasAction(id: KeyBindingActionId): boolean {
  // There is no recogniser for screen text on macOS.
  if (id === 'screen-ocr' && window.desktopApi?.platform === 'darwin') return false
  return true
}

/** Desktops on Linux keep their own lists of what starts at login, which the shell doesn't write. */
export function canLaunchAtLogin(): boolean {
  return window.desktopApi?.platform !== 'linux'
}
