import type { MeetingLiveSession, MeetingState, MeetingStateInfo } from '../../../shared/meetings/meetings.ts'
import type { MeetingRecordingSession } from './meeting-recording-session.ts'
import type { RecordingProblems } from './recording-problems.ts'

export function stateInfoOf(
  state: MeetingState,
  session: MeetingRecordingSession | undefined,
  { current: problems }: RecordingProblems,
  isImporting: boolean,
): MeetingStateInfo {
  return {
    state,
    sessionId: session?.id ?? null,
    elapsedMs: session?.elapsedMs ?? 0,
    memoCount: session?.memos.length ?? 0,
    segmentCount: session?.segments.length ?? 0,
    isImporting,
    problems: session ? problems : [],
  }
}

export function liveSessionOf(state: MeetingState, session: MeetingRecordingSession): MeetingLiveSession {
  return {
    sessionId: session.id,
    state,
    startedAt: session.startedAt,
    elapsedMs: session.elapsedMs,
    segments: session.lines,
    memos: session.memos.map((memo) => ({ ...memo })),
  }
}
