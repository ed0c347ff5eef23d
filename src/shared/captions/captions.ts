export type CaptionState = 'inactive' | 'starting' | 'active' | 'stopping'
export type CaptionOwner = 'user' | 'meeting'
export type CaptionAudioSource = 'mic' | 'system' | 'both'

export interface CaptionStartOptions {
  /** The user unless given; nobody but the owner may stop the session. */
  owner?: CaptionOwner
  showOverlay?: boolean
  /** Whether the session ends up in the records. */
  persistHistory?: boolean
  /** The user's setting unless given. */
  audioSource?: CaptionAudioSource
}

export interface CaptionOverlayConfig {
  fontSize: number
  opacity: number
  maxLines: number
  autoClearMs: number
  audioSource: CaptionAudioSource
}

/** One finished line. */
export interface CaptionSegment {
  id: string
  text: string
  /** When it was said, by the clock that nobody sets. */
  timestamp: number
  isFinal: true
}

/** The line that is still being recognised; `stable` is its part that won't change any more. */
export interface CaptionDelta {
  text: string
  stable: string
  /** It was no line after all: nothing is left of it to look at. */
  isFinal: boolean
}

export interface CaptionSegmentUpdate {
  id: string
  text: string
}

export interface CaptionSessionSummary {
  sessionId: string
  historyId: string | null
  segments: CaptionSegment[]
  startedAt: number
  endedAt: number
  totalDurationMs: number
}
