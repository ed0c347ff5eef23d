import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getCloudSyncService } from './cloud-sync-service.ts'

export function registerCloudSyncHandlers(): void {
  const failure = { code: ErrorCode.LLMProcessingFailed, keepsCode: true }
  handle('cloudSync:getState', () => getCloudSyncService().getState())
  handle(
    'cloudSync:signIn',
    async ({ provider }) => {
      await getCloudSyncService().startSignIn(provider)
      return { started: true }
    },
    failure,
  )
  handle(
    'cloudSync:signOut',
    async () => {
      await getCloudSyncService().signOut()
      return getCloudSyncService().getState()
    },
    failure,
  )
  handle('cloudSync:pushAll', () => getCloudSyncService().pushAll(), failure)
  handle('cloudSync:pullAll', () => getCloudSyncService().pullAll(), failure)
}
