import { EventEmitter } from 'node:events'
import { app } from 'electron'
import type { UpdateStatus } from '../../shared/updates/update-status.ts'
import { handle } from '../ipc/handle.ts'

interface UpdateEvents {
  'status-changed': [status: UpdateStatus]
}

/** Updating isn't part of this version: the status is "disabled", and no address is ever contacted. */
export class UpdateService extends EventEmitter<UpdateEvents> {
  initialize(): void {
    this.emit('status-changed', this.getStatus())
  }

  dispose(): void {
    this.removeAllListeners()
  }

  getStatus(): UpdateStatus {
    return {
      phase: 'disabled',
      currentVersion: app.getVersion(),
      channel: 'latest',
      version: null,
      isMandatory: false,
      skipped: false,
      progress: null,
      lastCheckedAt: null,
      error: null,
    }
  }
}

let service: UpdateService | undefined
export function getUpdateService(): UpdateService {
  service ??= new UpdateService()
  return service
}

export async function runUpdateDialogPreview(): Promise<void> {
  throw new Error('Updates are not available in this version')
}

/** Without an updater every request answers the unchanged status. */
export function registerAppUpdateHandlers(): void {
  const answerStatus = () => getUpdateService().getStatus()
  handle('appUpdate:getStatus', answerStatus)
  handle('appUpdate:check', answerStatus)
  handle('appUpdate:download', answerStatus)
  handle('appUpdate:install', answerStatus)
}
