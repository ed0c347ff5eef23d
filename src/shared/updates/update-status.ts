export type UpdatePhase =
  'idle' | 'checking' | 'up-to-date' | 'available' | 'downloading' | 'downloaded' | 'error' | 'disabled'

export interface UpdateStatus {
  phase: UpdatePhase
  currentVersion: string
  channel: string
  version: string | null
  isMandatory: boolean
  skipped: boolean
  progress: { percent: number; transferred: number; total: number; bytesPerSecond: number } | null
  lastCheckedAt: number | null
  error: string | null
}
