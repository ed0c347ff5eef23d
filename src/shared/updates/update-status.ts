import type { Reason } from '../errors.ts'
import type { UpdateChannel } from './version-order.ts'

type UpdatePhase =
  'idle' | 'checking' | 'up-to-date' | 'available' | 'downloading' | 'downloaded' | 'error' | 'disabled'

export interface UpdateDownloadProgress {
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

export interface UpdateStatus {
  phase: UpdatePhase
  currentVersion: string
  channel: UpdateChannel
  version: string | null
  isMandatory: boolean
  skipped: boolean
  progress: UpdateDownloadProgress | null
  lastCheckedAt: number | null
  /** For the log. */
  error: string | null
  reason?: Reason
}
