import { app } from 'electron'

const SWITCH = 'ozone-platform'
const X11 = 'x11'

/**
 * Under Wayland no program can place its windows, keep them on top or off the focus, as popups must be. Its X11 side
 * allows all that, and has to be asked for before any of our code runs. Answers whether the program starts anew.
 */
export function startAgainOnX11(): boolean {
  const { WAYLAND_DISPLAY, DISPLAY, APPIMAGE } = process.env
  const isOnWayland = process.platform === 'linux' && Boolean(process.versions.electron && WAYLAND_DISPLAY)
  if (!isOnWayland || !DISPLAY || app.commandLine.getSwitchValue(SWITCH) === X11) return false
  // The package's own program is gone as soon as this process has ended.
  const program = APPIMAGE ?? process.execPath
  // Loaded only now: each other start would wait for it.
  const { spawn } = process.getBuiltinModule('node:child_process')
  spawn(program, [`--${SWITCH}=${X11}`, ...process.argv.slice(1)], { detached: true, stdio: 'inherit' }).unref()
  return true
}
