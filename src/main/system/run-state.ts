import { app } from 'electron'

export const AUTOSTART_ARG = '--autostart'
let isQuitting = false
let lookForTray = async () => true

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

/** Without a tray icon a hidden main window could not be brought back. It may come and go with the desktop's panel. */
export function hasTray(): Promise<boolean> {
  return lookForTray()
}

export function onTrayAsked(look: () => Promise<boolean>): void {
  lookForTray = look
}
