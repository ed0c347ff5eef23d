import { app } from 'electron'

export const AUTOSTART_ARG = '--autostart'
let isQuitting = false
let hasTray = true

/** Whether the system started the program at login, so that it keeps in the background. */
export function launchedAtLogin(args: readonly string[] = process.argv): boolean {
  // A Mac passes no arguments on.
  if (process.platform === 'darwin' && app.getLoginItemSettings().wasOpenedAtLogin) return true
  return args.includes(AUTOSTART_ARG)
}

/** Tells the main window whether a close is meant or only hides it to the tray. */
export function getIsQuitting(): boolean {
  return isQuitting
}

export function setIsQuitting(quitting: boolean): void {
  isQuitting = quitting
}

/** Without a tray icon a hidden main window could not be brought back. */
export function getHasTray(): boolean {
  return hasTray
}

export function setHasTray(shown: boolean): void {
  hasTray = shown
}
