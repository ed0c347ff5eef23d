import { app, safeStorage, systemPreferences } from 'electron'
import { handle } from '../ipc/handle.ts'
import { getDevelopmentRecogniserPath } from './paths.ts'
import { hasTray } from './run-state.ts'

export function registerSystemHandlers(): void {
  handle('system:getPlatform', () => process.platform)
  handle('system:getVersion', () => app.getVersion())
  handle('system:hasTray', hasTray)
  handle('system:canReadScreen', () => {
    if (process.platform === 'linux') return getDevelopmentRecogniserPath() !== undefined
    return process.platform === 'win32'
  })
  handle('system:keepsSecrets', () => safeStorage.isEncryptionAvailable())
  handle('system:checkMicPermission', () => {
    // Elsewhere the system asks nobody, or only when the microphone is opened.
    if (process.platform !== 'darwin') return 'granted'
    const status = systemPreferences.getMediaAccessStatus('microphone')
    return status === 'granted' || status === 'denied' ? status : 'unknown'
  })
}
