import { DEFAULT_SETTINGS_TAB, isSettingsTabId, type SettingsTabId } from './routes.ts'

/** Asked for by any page, answered by the window's frame. */
export const OPEN_SETTINGS_EVENT = 'vyra:open-settings'
export const OPEN_MODEL_GUIDE_EVENT = 'vyra:open-ollama-guide'

export function openSettings(tab?: SettingsTabId, target: EventTarget = window): void {
  target.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail: tab ? { tab } : {} }))
}

export function openModelGuide(): void {
  window.dispatchEvent(new Event(OPEN_MODEL_GUIDE_EVENT))
}

export function readOpenSettingsTab(event: Event): SettingsTabId {
  const detail: unknown = (event as CustomEvent).detail
  const tab = typeof detail === 'object' && detail !== null && 'tab' in detail ? detail.tab : undefined
  return isSettingsTabId(tab) ? tab : DEFAULT_SETTINGS_TAB
}
