import type { MeetingLiveSession, MeetingState, MeetingStateInfo } from '../../shared/meetings/meetings.ts'
import type { MeetingRecordingSession } from './meeting-recording-session.ts'

export function stateInfoOf(state: MeetingState, session: MeetingRecordingSession | undefined): MeetingStateInfo {
  return {
    state,
    sessionId: session?.id ?? null,
    elapsedMs: session?.elapsedMs ?? 0,
    memoCount: session?.memos.length ?? 0,
    segmentCount: session?.segments.length ?? 0,
  }
}

export function liveSessionOf(state: MeetingState, session: MeetingRecordingSession): MeetingLiveSession {
  return {
    sessionId: session.id,
    state,
    startedAt: session.startedAt,
    elapsedMs: session.elapsedMs,
    segments: session.segments.map((segment) => ({ ...segment })),
    memos: session.memos.map((memo) => ({ ...memo })),
  }
}
