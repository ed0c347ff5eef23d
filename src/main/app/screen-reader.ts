import { execFile } from 'node:child_process'
import { app } from 'electron'

const IS_ON = [
  ...['--session', '--print-reply=literal', '--dest=org.a11y.Bus', '/org/a11y/bus'],
  ...['org.freedesktop.DBus.Properties.Get', 'string:org.a11y.Status', 'string:ScreenReaderEnabled'],
]
const PATIENCE_MS = 5000

/** On Linux no window tells a screen reader what it shows unless it is asked to. The reader may be started later. */
export function followScreenReader(): void {
  if (process.platform !== 'linux') return
  const look = () =>
    execFile('dbus-send', IS_ON, { timeout: PATIENCE_MS }, (_failure, answer) => {
      if (!answer.includes('true')) return
      app.off('browser-window-focus', look)
      app.setAccessibilitySupportEnabled(true)
    })
  app.on('browser-window-focus', look)
  look()
}
