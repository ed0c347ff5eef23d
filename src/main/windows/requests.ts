import { app } from 'electron'
import { ErrorCode, ipcError } from '../../shared/errors.ts'
import { handle, listen } from '../ipc/handle.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { hideResultPopup } from './result-popup.ts'
import { openExternalSafe } from './web-contents-hardening.ts'

export function registerWindowHandlers(): void {
  listen('window:quit', () => app.quit())
  listen('window:hideResultPopup', () => hideResultPopup())
  handle('window:isMaximized', () => getMainWindow()?.isMaximized() ?? false)

  handle(
    'system:openExternal',
    async (request) => {
      const url = typeof request?.url === 'string' ? request.url : ''
      if (!(await openExternalSafe(url))) {
        return ipcError(ErrorCode.ConfigInvalidValue, 'openExternal: URL scheme not allowed')
      }
    },
    { code: ErrorCode.ExternalOpenFailed, message: 'Failed to open the address' },
  )
}
