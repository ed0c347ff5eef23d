import { deleteSyncState, getSyncState, setSyncState } from '../../data/sync-state.ts'

/**
 * Which meetings this device records. Those of the account's other devices arrive with the status
 * "recording" as well, and must not be closed here.
 */
export interface LocalRecordingLedger {
  mark(meetingId: string): void
  clear(meetingId: string): void
  isLocal(meetingId: string): boolean
}

const KEY_PREFIX = 'meeting:local-recording:'

export const syncStateRecordingLedger: LocalRecordingLedger = {
  mark: (meetingId) => setSyncState(KEY_PREFIX + meetingId, '1'),
  clear: (meetingId) => deleteSyncState(KEY_PREFIX + meetingId),
  isLocal: (meetingId) => getSyncState(KEY_PREFIX + meetingId) === '1',
}
