import type { DesktopApi } from '../shared/ipc/bridge.ts'

declare global {
  interface Window {
    /** Put there by the bridge before the page's scripts run. */
    readonly desktopApi: DesktopApi
  }
}

export const desktopApi: DesktopApi = window.desktopApi
