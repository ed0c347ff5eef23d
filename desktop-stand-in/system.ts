import { EventEmitter } from 'node:events'
import { dirname } from 'node:path'
import type { Conforms } from './conformity.ts'
import { handTo } from './desktop-programs.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

class NativeTheme extends EventEmitter {
  shouldUseDarkColors = false
}

const shortcuts = new Map<string, () => void>()

/** Where the program runs on a display, its shortcuts take real keys. */
let displayKeys: Pick<typeof import('./x-shortcuts.ts'), 'takeShortcut' | 'giveShortcutBack'> | undefined

export function takeKeysFrom(keys: typeof displayKeys): void {
  displayKeys = keys
}

export const globalShortcut = {
  register(accelerator: string, callback: () => void): boolean {
    if (shortcuts.has(accelerator)) return false
    if (displayKeys && !displayKeys.takeShortcut(accelerator, callback)) return false
    shortcuts.set(accelerator, callback)
    return true
  },
  unregister(accelerator: string): void {
    displayKeys?.giveShortcutBack(accelerator)
    shortcuts.delete(accelerator)
  },
}

/** Presses a shortcut that the program holds; answers whether it holds it. */
export function pressHeldShortcut(accelerator: string): boolean {
  const callback = shortcuts.get(accelerator)
  callback?.()
  return callback !== undefined
}

/** `wayOut` is the button that counts when the dialog is closed without one. */
interface Dialogs {
  showMessage(options: Electron.MessageBoxOptions, wayOut: number): Promise<Electron.MessageBoxReturnValue>
  askForExisting(options: Electron.OpenDialogOptions): Promise<Electron.OpenDialogReturnValue>
  askForNew(options: Electron.SaveDialogOptions): Promise<Electron.SaveDialogReturnValue>
}

/** Only a program on a display has somebody to ask; elsewhere the surroundings answer. */
let person: (() => Promise<Dialogs>) | undefined

export function askPersonWith(dialogs: typeof person): void {
  person = dialogs
}

export const shell = {
  async openExternal(url: string, options?: Electron.OpenExternalOptions): Promise<void> {
    record('shell.openExternal', options ? [url, options] : [url])
    const problem = person && (await handTo('xdg-open', url))
    if (problem) throw new Error(problem)
  },
  async openPath(path: string): Promise<string> {
    return person ? handTo('xdg-open', path) : ''
  },
  showItemInFolder(path: string): void {
    if (person) void handTo('xdg-open', dirname(path))
  },
}

/** A dialog's options come last; a parent window may stand before them. */
const optionsOf = (values: unknown[]) => values.at(-1)

export const dialog = {
  async showMessageBox(...values: unknown[]): Promise<Electron.MessageBoxReturnValue> {
    const options = optionsOf(values) as Electron.MessageBoxOptions
    record('dialog.showMessageBox', [options])
    // Nobody is there to agree, so that an unsteered question is answered by its way out.
    const wayOut = options.cancelId ?? Math.max(0, (options.buttons?.length ?? 1) - 1)
    if (surroundings.messageBoxAnswer) return surroundings.messageBoxAnswer
    return person ? (await person()).showMessage(options, wayOut) : { response: wayOut, checkboxChecked: false }
  },
  async showOpenDialog(...values: unknown[]): Promise<Electron.OpenDialogReturnValue> {
    const options = optionsOf(values) as Electron.OpenDialogOptions
    return person ? (await person()).askForExisting(options) : { canceled: true, filePaths: [] }
  },
  async showSaveDialog(...values: unknown[]): Promise<Electron.SaveDialogReturnValue> {
    const options = optionsOf(values) as Electron.SaveDialogOptions
    record('dialog.showSaveDialog', [options])
    return person ? (await person()).askForNew(options) : surroundings.saveDialogAnswer
  },
}

class SystemPreferences extends EventEmitter {
  getMediaAccessStatus(): 'granted' {
    return 'granted'
  }

  async askForMediaAccess(): Promise<boolean> {
    return true
  }

  isTrustedAccessibilityClient(): boolean {
    return true
  }
}

export const nativeTheme = new NativeTheme()
export const powerMonitor = new EventEmitter()
export const systemPreferences = new SystemPreferences()

export type Checked = [
  Conforms<NativeTheme, Electron.NativeTheme>,
  Conforms<typeof globalShortcut, Electron.GlobalShortcut>,
  Conforms<typeof shell, Electron.Shell>,
  Conforms<typeof dialog, Electron.Dialog>,
  Conforms<SystemPreferences, Electron.SystemPreferences>,
]
