import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { getAppIconPath } from '../system/paths.ts'
import { PROTOCOL } from './protocol.ts'

/** As `desktopName` in package.json, by which the desktop knows the program's windows. */
const ENTRY = 'com.vyra.voice.desktop'

/** On Linux nothing installs one, and without it no browser can call the program back after a sign-in. */
export function openLinksFromDesktop(): void {
  if (process.platform !== 'linux' || !process.versions.electron) return
  const { XDG_DATA_HOME: named = '', APPIMAGE } = process.env
  const folder = join(isAbsolute(named) ? named : join(homedir(), '.local/share'), 'applications')
  const program = app.isPackaged ? [APPIMAGE ?? process.execPath] : [process.execPath, resolve(process.argv[1] ?? '.')]
  // Without need for quotes there are none: xdg-open doesn't know them.
  const quoted = program.map((part) =>
    /^[\w./@+-]+$/.test(part) ? part : `"${part.replace(/["`$\\]/g, '\\\\$&').replaceAll('%', '%%')}"`,
  )
  const entry = `[Desktop Entry]
Type=Application
Name=Vyra Zared
Exec=${quoted.join(' ')} %u
Icon=${APPIMAGE ? 'vyra-voice' : (getAppIconPath() ?? '')}
MimeType=x-scheme-handler/${PROTOCOL};
StartupWMClass=${ENTRY.replace('.desktop', '')}
`
  try {
    const file = join(folder, ENTRY)
    mkdirSync(folder, { recursive: true })
    if (readIfThere(file) !== entry) writeFileSync(file, entry)
  } catch (thrown) {
    getLogger('deep-link').warn(`No entry for the desktop: ${causeOf(thrown)}`)
  }
  // Electron's own call does the same, but everything waits for it, up to a second.
  execFile('xdg-settings', ['set', 'default-url-scheme-handler', PROTOCOL, ENTRY], () => {})
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
