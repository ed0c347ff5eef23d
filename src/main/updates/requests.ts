import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getUpdateService } from './update-service.ts'

export function registerAppUpdateHandlers(): void {
  const failure = { code: ErrorCode.AppUpdateFailed }
  const service = getUpdateService
  const answerAfter = (operation?: () => Promise<void>) => async () => {
    await operation?.()
    return service().getStatus()
  }
  handle('appUpdate:getStatus', answerAfter(), failure)
  handle(
    'appUpdate:check',
    answerAfter(() => service().checkForUpdates()),
    failure,
  )
  handle(
    'appUpdate:download',
    answerAfter(() => service().startDownload()),
    failure,
  )
  handle(
    'appUpdate:install',
    answerAfter(() => service().installNow()),
    failure,
  )
}
