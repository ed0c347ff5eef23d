import type { EventEmitter } from 'node:events'
import type {
  CaptionOwner,
  CaptionSegment,
  CaptionSegmentUpdate,
  CaptionSessionSummary,
  CaptionState,
} from '../../shared/captions/captions.ts'
import type { VyraError } from '../../shared/errors.ts'
import { getCaptionService } from '../captions/caption-service.ts'

export interface CaptionEvents {
  segment: [CaptionSegment]
  'segment-updated': [CaptionSegmentUpdate]
  failure: [VyraError]
}

/** What a recording needs of the live captions, which also run the microphone for it. */
export interface MeetingCaptions extends Pick<EventEmitter<CaptionEvents>, 'on' | 'off'> {
  getState(): CaptionState
  start(options: {
    owner: CaptionOwner
    audioSource: 'mic'
    showOverlay: boolean
    persistHistory: boolean
  }): Promise<void>
  /** Without an owner the session ends whoever it belongs to. */
  stop(owner?: CaptionOwner): Promise<CaptionSessionSummary | null | false>
}

export const meetingCaptions = (): MeetingCaptions => getCaptionService() as unknown as MeetingCaptions
