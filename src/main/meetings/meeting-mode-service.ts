import type { MeetingState, MeetingStateInfo } from '../../shared/meetings/meetings.ts'

/** Meeting mode isn't part of this version: no meeting is ever recorded. */
const meetingMode = {
  isMeetingModeActive: (): boolean => false,
  getState: (): MeetingState => 'idle',
  getStateInfo: (): MeetingStateInfo => ({
    state: 'idle',
    sessionId: null,
    elapsedMs: 0,
    memoCount: 0,
    segmentCount: 0,
  }),
  recoverInterruptedSessions: (): number => 0,
  async shutdown(): Promise<void> {},
}
export function getMeetingModeService(): typeof meetingMode {
  return meetingMode
}
