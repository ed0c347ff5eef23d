import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getZaredActionService } from './zared-action-service.ts'

export function registerZaredActionHandlers(): void {
  const service = getZaredActionService()
  handle('zaredAction:execute', ({ text }) => service.execute(text), { code: ErrorCode.ZaredActionExecutionFailed })
  handle('zaredAction:getPresets', () => [...service.getPresets()])
  handle('zaredAction:getHistory', () => service.getHistory())
  handle('zaredAction:clearHistory', () => service.clearHistory())
  handle('zaredAction:setEnabled', ({ enabled }) => service.setEnabled(enabled))
  handle('zaredAction:isEnabled', () => service.isEnabled())
}
