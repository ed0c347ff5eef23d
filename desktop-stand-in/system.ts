import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle } from 'electron'
import type { Conforms } from './conformity.ts'
import { NativeImage } from './native-image.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

const middle = ({ x, y, width, height }: Rectangle) => ({ x: x + width / 2, y: y + height / 2 })

function distance({ x, y }: Point, area: Rectangle): number {
  const outsideX = Math.max(area.x - x, 0, x - (area.x + area.width - 1))
  const outsideY = Math.max(area.y - y, 0, y - (area.y + area.height - 1))
  return Math.hypot(outsideX, outsideY)
}

class Screen extends EventEmitter {
  getAllDisplays(): Display[] {
    return surroundings.displays
  }

  getPrimaryDisplay(): Display {
    const [primary] = surroundings.displays
    if (!primary) throw new Error('There is no display')
    return primary
  }

  getDisplayNearestPoint(point: Point): Display {
    return surroundings.displays.reduce(
      (nearest, display) => (distance(point, display.bounds) < distance(point, nearest.bounds) ? display : nearest),
      this.getPrimaryDisplay(),
    )
  }

  getDisplayMatching(area: Rectangle): Display {
    return this.getDisplayNearestPoint(middle(area))
  }

  getCursorScreenPoint(): Point {
    return surroundings.cursor ?? middle(this.getPrimaryDisplay().bounds)
  }

  screenToDipPoint({ x, y }: Point): Point {
    const { scaleFactor } = this.getPrimaryDisplay()
    return { x: x / scaleFactor, y: y / scaleFactor }
  }

  dipToScreenPoint({ x, y }: Point): Point {
    const { scaleFactor } = this.getPrimaryDisplay()
    return { x: x * scaleFactor, y: y * scaleFactor }
  }

  screenToDipRect(_window: Electron.BrowserWindow | null, { width, height, ...corner }: Rectangle): Rectangle {
    const { scaleFactor } = this.getPrimaryDisplay()
    return { ...this.screenToDipPoint(corner), width: width / scaleFactor, height: height / scaleFactor }
  }

  dipToScreenRect(_window: Electron.BrowserWindow | null, { width, height, ...corner }: Rectangle): Rectangle {
    const { scaleFactor } = this.getPrimaryDisplay()
    return { ...this.dipToScreenPoint(corner), width: width * scaleFactor, height: height * scaleFactor }
  }
}

class NativeTheme extends EventEmitter {
  #source: 'system' | 'light' | 'dark' = 'system'

  get themeSource() {
    return this.#source
  }

  set themeSource(source: 'system' | 'light' | 'dark') {
    const wasDark = this.shouldUseDarkColors
    this.#source = source
    if (this.shouldUseDarkColors !== wasDark) this.emit('updated')
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? surroundings.systemIsDark : this.#source === 'dark'
  }
}

const shortcuts = new Map<string, () => void>()

/** Where the program runs on a display, its shortcuts take real keys. */
let displayKeys: typeof import('./x-shortcuts.ts') | undefined

export function takeKeysFrom(keys: typeof displayKeys): void {
  displayKeys = keys
}

export const globalShortcut = {
  register(accelerator: string, callback: () => void): boolean {
    record('globalShortcut.register', [accelerator])
    if (surroundings.refusedShortcuts.has(accelerator) || shortcuts.has(accelerator)) return false
    if (displayKeys && !displayKeys.takeShortcut(accelerator, callback)) return false
    shortcuts.set(accelerator, callback)
    return true
  },
  unregister(accelerator: string): void {
    record('globalShortcut.unregister', [accelerator])
    displayKeys?.giveShortcutBack(accelerator)
    shortcuts.delete(accelerator)
  },
  unregisterAll(): void {
    record('globalShortcut.unregisterAll')
    for (const accelerator of shortcuts.keys()) displayKeys?.giveShortcutBack(accelerator)
    shortcuts.clear()
  },
  isRegistered: (accelerator: string): boolean => shortcuts.has(accelerator),
}

/** Presses a shortcut that the program holds; answers whether it holds it. */
export function pressHeldShortcut(accelerator: string): boolean {
  const callback = shortcuts.get(accelerator)
  callback?.()
  return callback !== undefined
}

class PowerMonitor extends EventEmitter {
  getSystemIdleTime(): number {
    return 0
  }

  isOnBatteryPower(): boolean {
    return false
  }
}

export const shell = {
  async openExternal(url: string, options?: Electron.OpenExternalOptions): Promise<void> {
    record('shell.openExternal', options ? [url, options] : [url])
  },
  async openPath(path: string): Promise<string> {
    record('shell.openPath', [path])
    return surroundings.openPathAnswer
  },
  showItemInFolder(path: string): void {
    record('shell.showItemInFolder', [path])
  },
  beep(): void {
    record('shell.beep')
  },
}

/** A dialog's options come last; a parent window may stand before them. */
const optionsOf = (values: unknown[]) => values.at(-1)

export const dialog = {
  showErrorBox(title: string, content: string): void {
    record('dialog.showErrorBox', [title, content])
    process.stderr.write(`${title}\n${content}\n`)
  },
  async showMessageBox(...values: unknown[]): Promise<Electron.MessageBoxReturnValue> {
    const options = optionsOf(values) as Electron.MessageBoxOptions
    record('dialog.showMessageBox', [options])
    // Nobody is there to agree, so that an unsteered question is answered by its way out.
    const wayOut = options.cancelId ?? Math.max(0, (options.buttons?.length ?? 1) - 1)
    return surroundings.messageBoxAnswer ?? { response: wayOut, checkboxChecked: false }
  },
  async showOpenDialog(...values: unknown[]): Promise<Electron.OpenDialogReturnValue> {
    record('dialog.showOpenDialog', [optionsOf(values)])
    return surroundings.openDialogAnswer
  },
  async showSaveDialog(...values: unknown[]): Promise<Electron.SaveDialogReturnValue> {
    record('dialog.showSaveDialog', [optionsOf(values)])
    return surroundings.saveDialogAnswer
  },
}

class SystemPreferences extends EventEmitter {
  getMediaAccessStatus(): 'granted' | 'denied' {
    return surroundings.isMicrophoneAllowed ? 'granted' : 'denied'
  }

  async askForMediaAccess(): Promise<boolean> {
    return surroundings.isMicrophoneAllowed
  }

  isTrustedAccessibilityClient(): boolean {
    return true
  }
}

export const desktopCapturer = {
  async getSources(options: Electron.SourcesOptions): Promise<Electron.DesktopCapturerSource[]> {
    record('desktopCapturer.getSources', [options])
    if (!options.types.includes('screen')) return []
    const noPicture = NativeImage.createEmpty()
    return surroundings.displays.map(({ id }, index) => ({
      id: `screen:${index}:0`,
      name: `Screen ${index + 1}`,
      display_id: String(id),
      thumbnail: noPicture,
      appIcon: noPicture,
    }))
  },
}

export const screen = new Screen()
export const nativeTheme = new NativeTheme()
export const powerMonitor = new PowerMonitor()
export const systemPreferences = new SystemPreferences()

export type Checked = [
  Conforms<Screen, Electron.Screen>,
  Conforms<NativeTheme, Electron.NativeTheme>,
  Conforms<typeof globalShortcut, Electron.GlobalShortcut>,
  Conforms<PowerMonitor, Electron.PowerMonitor>,
  Conforms<typeof shell, Electron.Shell>,
  Conforms<typeof dialog, Electron.Dialog>,
  Conforms<SystemPreferences, Electron.SystemPreferences>,
  Conforms<typeof desktopCapturer, Electron.DesktopCapturer>,
]
