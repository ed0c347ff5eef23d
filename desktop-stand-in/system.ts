import { EventEmitter } from 'node:events'
import type { Conforms } from './conformity.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

class NativeTheme extends EventEmitter {
  shouldUseDarkColors = false
}

const shortcuts = new Map<string, () => void>()

export const globalShortcut = {
  register(accelerator: string, callback: () => void): boolean {
    if (shortcuts.has(accelerator)) return false
    shortcuts.set(accelerator, callback)
    return true
  },
  unregister(accelerator: string): void {
    shortcuts.delete(accelerator)
  },
}

/** Presses a shortcut that the program holds; answers whether it holds it. */
export function pressHeldShortcut(accelerator: string): boolean {
  const callback = shortcuts.get(accelerator)
  callback?.()
  return callback !== undefined
}

export const shell = {
  async openExternal(url: string, options?: Electron.OpenExternalOptions): Promise<void> {
    record('shell.openExternal', options ? [url, options] : [url])
  },
  async openPath(): Promise<string> {
    return ''
  },
  showItemInFolder(): void {},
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
    return { response: wayOut, checkboxChecked: false }
  },
  async showOpenDialog(): Promise<Electron.OpenDialogReturnValue> {
    return { canceled: true, filePaths: [] }
  },
  async showSaveDialog(...values: unknown[]): Promise<Electron.SaveDialogReturnValue> {
    const options = optionsOf(values) as Electron.SaveDialogOptions
    record('dialog.showSaveDialog', [options])
    return surroundings.saveDialogAnswer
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
