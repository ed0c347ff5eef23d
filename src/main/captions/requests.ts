import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getCaptionService } from './caption-service.ts'

export function registerCaptionHandlers(): void {
  handle('caption:start', () => getCaptionService().start(), { code: ErrorCode.CaptionStartFailed, keepsCode: true })
  handle('caption:stop', () => undefined)
  handle('caption:getState', () => getCaptionService().getState())
  handle('caption:getConfig', () => getCaptionService().getConfig())
  handle('caption:setConfig', () => undefined)
  handle('system-audio:enable-loopback', () => undefined)
  handle('system-audio:disable-loopback', () => undefined)
}
