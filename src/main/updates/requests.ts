import { handle } from '../ipc/handle.ts'
import { getUpdateService } from './update-service.ts'

/** Without an updater every request answers the unchanged status. */
export function registerAppUpdateHandlers(): void {
  const answerStatus = () => getUpdateService().getStatus()
  handle('appUpdate:getStatus', answerStatus)
  handle('appUpdate:check', answerStatus)
  handle('appUpdate:download', answerStatus)
  handle('appUpdate:install', answerStatus)
}
