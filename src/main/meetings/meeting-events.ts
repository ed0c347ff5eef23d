import type { EventEmitter } from 'node:events'
import type { CaptionSegment, CaptionSegmentUpdate } from '../../shared/captions/captions.ts'
import type { VyraError } from '../../shared/errors.ts'
import type {
  MeetingMemo,
  MeetingProcessingProgress,
  MeetingSessionDetail,
  MeetingState,
} from '../../shared/meetings/meetings.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'

export interface MeetingEvents {
  'state-changed': [MeetingState]
  segment: [CaptionSegment]
  'segment-updated': [CaptionSegmentUpdate]
  'memo-added': [MeetingMemo]
  'processing-progress': [MeetingProcessingProgress]
  'session-completed': [MeetingSessionDetail]
  /** After it was accepted, while the speech model loaded. */
  'start-failed': [VyraError]
  /** The recording goes on without sound until the microphone is back, or room on the disk. */
  'sound-lost': [VyraError]
  error: [VyraError]
}

/** Tells the pages what everyone else hears as well. */
export function sendToPages(meetings: EventEmitter<MeetingEvents>): void {
  meetings.on('segment', (segment) => safeSendToRenderer('meetingMode:segment', segment))
  meetings.on('segment-updated', (update) => safeSendToRenderer('meetingMode:segmentUpdated', update))
  meetings.on('processing-progress', (progress) => safeSendToRenderer('meetingMode:processingProgress', progress))
  meetings.on('session-completed', (detail) => safeSendToRenderer('meetingMode:sessionCompleted', detail))
  meetings.on('error', (error) => safeSendToRenderer('meetingMode:error', error.toJSON()))
}
