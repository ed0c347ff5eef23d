import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { Conforms } from './conformity.ts'
import { isHeld } from './event.ts'
import { record } from './recorder.ts'
import { openWindows } from './window-list.ts'

/** What only a started program has; a test that imports the stand-in runs without any of it. */
export interface Run {
  appPath: string
  version: string
  exit(code: number, relaunches: Electron.RelaunchOptions[]): void
  takeInstanceLock(data: unknown): boolean
}

let run: Run | undefined
let isReady = true
let isQuitting = false
const relaunches: Electron.RelaunchOptions[] = []
let isHoldingLock = false
let loginItem: Electron.Settings = {}
const folders = new Map<string, string>()

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-stand-in-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** An empty or relative one counts as none, or settings would land wherever the program was started. */
function configFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
  const { XDG_CONFIG_HOME: named = '' } = process.env
  return isAbsolute(named) ? named : join(homedir(), '.config')
}

class App extends EventEmitter {
  name = 'Electron'
  readonly isPackaged = false
  readonly commandLine: Pick<Electron.CommandLine, 'appendSwitch' | 'getSwitchValue'> = {
    appendSwitch() {},
    getSwitchValue: (name: string) =>
      process.argv.find((given) => given.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '',
  }

  getName(): string {
    return this.name
  }

  setName(name: string): void {
    this.name = name
  }

  getVersion(): string {
    return run?.version ?? '1.0.0'
  }

  getAppPath(): string {
    return run?.appPath ?? process.cwd()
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
        if (!run) folders.set(name, temporaryFolder())
        return folders.get(name) ?? configFolder()
      case 'userData':
        return join(this.getPath('appData'), this.name)
      default:
        return join(run ? homedir() : this.getPath('appData'), name.charAt(0).toUpperCase() + name.slice(1))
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
    return isReady ? Promise.resolve() : new Promise((resolve) => this.once('ready', () => resolve()))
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
    this.#end(0)
  }

  exit(code = 0): void {
    record('app.exit', [code])
    for (const window of [...openWindows]) window.destroy()
    this.#end(code)
  }

  #end(code: number): void {
    this.emit('quit', {}, code)
    run?.exit(code, relaunches)
  }

  relaunch(options?: Electron.RelaunchOptions): void {
    relaunches.push(options ?? {})
  }

  requestSingleInstanceLock(data?: Record<any, any>): boolean {
    isHoldingLock ||= run ? run.takeInstanceLock(data) : true
    return isHoldingLock
  }

  hasSingleInstanceLock(): boolean {
    return isHoldingLock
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

/** Called by the launcher before the program's own code is loaded. */
export function beginRun(begun: Run): void {
  run = begun
  isReady = false
}

export function announceReady(): void {
  isReady = true
  app.emit('ready', {}, {})
}

export type Checked = Conforms<Omit<App, 'commandLine'>, Electron.App>
