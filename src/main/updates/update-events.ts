import type { UpdateDownloadProgress, UpdateStatus } from '../../shared/updates/update-status.ts'
import type { UpdateChannel } from '../../shared/updates/version-order.ts'
import type { UpdateAvailableInfo } from './shell-updater.ts'
import type { UpdateDecision, UpdateOfferEvaluation } from './update-policy.ts'

interface UpdateAvailableEvent {
  version: string
  currentVersion: string
  channel: UpdateChannel
  releaseNotes?: string
  isMandatory: boolean
  isMajorUpgrade: boolean
  isFullDownload: boolean
  reason: UpdateDecision['reason']
}

export interface UpdateEvents {
  'checking-for-update': []
  'update-available': [event: UpdateAvailableEvent]
  'update-not-available': [event: { version: string }]
  'download-progress': [progress: UpdateDownloadProgress]
  'update-downloaded': [event: { version: string }]
  'update-error': [event: { message: string }]
  'status-changed': [status: UpdateStatus]
}

export function availableEvent(
  { decision, isMajorUpgrade }: Exclude<UpdateOfferEvaluation, { action: 'ignore' }>,
  { releaseNotes, ...offer }: UpdateAvailableInfo & Pick<UpdateAvailableEvent, 'currentVersion' | 'channel'>,
): UpdateAvailableEvent {
  return {
    ...offer,
    ...(typeof releaseNotes === 'string' && { releaseNotes }),
    isMandatory: decision.mandatory,
    isMajorUpgrade,
    isFullDownload: decision.forceFull,
    reason: decision.reason,
  }
}
