import type { BrowserWindow } from './browser-window.ts'

/** All windows that aren't destroyed, oldest first. */
export const openWindows = new Set<BrowserWindow>()
