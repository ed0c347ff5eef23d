import { EventEmitter } from 'node:events'
import { app } from 'electron'
import type { UpdateStatus } from '../../shared/updates/update-status.ts'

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
