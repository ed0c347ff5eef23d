import { ErrorCode } from '../../shared/errors.ts'
import { broadcastToAllWindows } from '../ipc/broadcast.ts'
import { handle } from '../ipc/handle.ts'
import { onConfigChanged } from '../settings/config-service.ts'
import { getCloudSyncService } from './cloud-sync-service.ts'
import { isApplyingRemoteSettings } from './settings-sync.ts'

export function registerCloudSyncHandlers(): void {
  const service = getCloudSyncService()
  const failure = { code: ErrorCode.LLMProcessingFailed, keepsCode: true }
  handle('cloudSync:getState', () => service.getState(), failure)
  handle(
    'cloudSync:signIn',
    async ({ provider }) => {
      await service.startSignIn(provider)
      return { started: true }
    },
    failure,
  )
  handle(
    'cloudSync:handleCallback',
    async ({ code }) => {
      await service.handleAuthCallback(code)
      return service.getState()
    },
    failure,
  )
  handle(
    'cloudSync:signOut',
    async () => {
      await service.signOut()
      return service.getState()
    },
    failure,
  )
  handle('cloudSync:pushAll', () => service.pushAll(), failure)
  handle('cloudSync:pullAll', () => service.pullAll(), failure)

  service.on('auth-changed', (event) => broadcastToAllWindows('cloudSync:authChanged', event))
  service.on('sync-progress', (progress) => broadcastToAllWindows('cloudSync:syncProgress', progress))
  service.on('sync-complete', (summary) => broadcastToAllWindows('cloudSync:syncComplete', summary))
  service.on('sync-error', (event) => broadcastToAllWindows('cloudSync:syncError', event))
  service.on('data-changed', ({ entities }) =>
    broadcastToAllWindows('app:dataChanged', { type: 'cloud-sync', entities }),
  )
  // Whoever changes a setting in a window tells the others; here nobody has.
  onConfigChanged((change) => {
    if (isApplyingRemoteSettings()) broadcastToAllWindows('config:changed', change)
  })
}
