import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Conforms } from './conformity.ts'
import { isHeld } from './event.ts'
import { record } from './recorder.ts'
import { openWindows } from './window-list.ts'

let isQuitting = false
let loginItem: Electron.Settings = {}
const folders = new Map<string, string>()

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-stand-in-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  return folder
}

class App extends EventEmitter {
  name = 'Electron'
  readonly isPackaged = false
  readonly commandLine: Pick<Electron.CommandLine, 'appendSwitch' | 'getSwitchValue'> = {
    appendSwitch() {},
    getSwitchValue: (name: string) =>
      process.argv.find((given) => given.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '',
  }

  setName(name: string): void {
    this.name = name
  }

  getVersion(): string {
    return '1.0.0'
  }

  getAppPath(): string {
    return process.cwd()
  }

  getPath(name: Parameters<Electron.App['getPath']>[0]): string {
    const known = folders.get(name)
    if (known) return known
    switch (name) {
      case 'temp':
        return tmpdir()
      case 'exe':
        return process.execPath
      case 'appData':
        // A test must not find or leave anything in the developer's own settings.
        folders.set(name, temporaryFolder())
        return folders.get(name) ?? ''
      case 'userData':
        return join(this.getPath('appData'), this.name)
      default:
        return join(this.getPath('appData'), name.charAt(0).toUpperCase() + name.slice(1))
    }
  }

  setPath(name: string, path: string): void {
    folders.set(name, path)
  }

  getLocale(): string {
    return Intl.DateTimeFormat().resolvedOptions().locale
  }

  getPreferredSystemLanguages(): string[] {
    return [this.getLocale()]
  }

  whenReady(): Promise<void> {
    return Promise.resolve()
  }

  quit(): void {
    record('app.quit')
    if (isQuitting) return
    isQuitting = true
    try {
      if (isHeld(this, 'before-quit')) return
      for (const window of [...openWindows]) {
        window.close()
        if (!window.isDestroyed()) return
      }
      if (isHeld(this, 'will-quit')) return
    } finally {
      isQuitting = false
    }
    this.emit('quit', {}, 0)
  }

  exit(code = 0): void {
    record('app.exit', [code])
    for (const window of [...openWindows]) window.destroy()
    this.emit('quit', {}, code)
  }

  relaunch(): void {}

  requestSingleInstanceLock(): boolean {
    return true
  }

  setAsDefaultProtocolClient(): boolean {
    return true
  }

  setLoginItemSettings(settings: Electron.Settings): void {
    record('app.setLoginItemSettings', [settings])
    loginItem = settings
  }

  getLoginItemSettings(): Electron.LoginItemSettings {
    const openAtLogin = loginItem.openAtLogin ?? false
    return {
      openAtLogin,
      wasOpenedAtLogin: false,
      status: openAtLogin ? 'enabled' : 'not-registered',
      executableWillLaunchAtLogin: openAtLogin && (loginItem.enabled ?? true),
      launchItems: [],
    }
  }

  setAppUserModelId(): void {}

  disableHardwareAcceleration(): void {}

  setAccessibilitySupportEnabled(): void {}
}

export const app = new App()
// Electron's application never ends over a listener too many, and start-up adds one for each window.
app.setMaxListeners(0)

export type Checked = Conforms<Omit<App, 'commandLine'>, Electron.App>
