import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getScreenContextService } from './screen-context-service.ts'

export function registerContextHandlers(): void {
  const service = getScreenContextService()
  const failure = { code: ErrorCode.ContextCaptureFailed }
  handle('context:capture', (request) => service.captureContext(request?.captureSelectedText ?? true), failure)
  handle('context:isEnabled', () => service.isEnabled(), failure)
  handle('context:setEnabled', (request) => service.setEnabled(request?.enabled === true), failure)
}
