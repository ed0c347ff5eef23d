import { join } from 'node:path'

/** All that is fetched or built for the real Electron stays here for the next time. */
export const cache = join(import.meta.dirname, '../../node_modules/.cache/real-electron')

export const electronFolder = join(cache, 'electron-25')
/** Is there once it could be fetched. */
export const electron = join(electronFolder, 'electron')

/** The newest that Wine can run. */
export const windowsElectronFolder = join(cache, 'electron-22.3.25-windows')
export const windowsElectron = join(windowsElectronFolder, 'electron.exe')

/** The program as it is built for such an Electron; `system` is "linux-x64" or "win32-x64". */
export const programFor = (system = 'linux-x64'): string => join(cache, `program-${system}`)
