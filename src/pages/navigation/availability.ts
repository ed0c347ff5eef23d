import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import type { AppRoute } from './routes.ts'

/**
 * What this version can show. A route that is missing here has no entry in the sidebar and no link
 * from other pages; naming it, with its page in `pages.ts`, opens all of them.
 */
const ROUTES: readonly AppRoute[] = [
  'home',
  'records',
  'meetings',
  'conversation',
  'commands',
  'dictionary',
  'search',
  'settings',
  'knowledge',
]

export function hasPage(route: AppRoute): boolean {
  return ROUTES.includes(route)
}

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
