import type { AudioState, RecognitionState } from '../constants.ts'
import type { Reason } from '../errors.ts'

export type DictationMode = 'dictation' | 'hands-free'
/** The hotkey that started a session. */
export type DictationAction = 'dictation' | 'hands-free' | 'command'

/** Where the user is while speaking, for the language model. */
export interface ScreenContext {
  appName: string | null
  windowTitle: string | null
  selectedText: string | null
  capturedAt: number
}

/** The public record of one dictation. */
export interface ZaredSession {
  id: string
  mode: DictationMode
  startedAt: number
  recognitionState: RecognitionState
  audioState: AudioState
  audioBufferDurationMs: number
  /** The corrected transcript; empty until there is one. */
  transcription: string
  /** What a language model made of it, or null. */
  processedText: string | null
  /** Stopped so soon that the key was hardly meant. */
  accidentalPress: boolean
  screenContext: ScreenContext | null
}

export interface ZaredStateSnapshot {
  recognitionState: RecognitionState
  audioState: AudioState
  sessionId: string | null
  recordingStartedAt: number | null
}

export interface ZaredErrorEvent {
  sessionId: string | null
  errorCode: number
  message: string
  reason?: Reason
  severity: 'error' | 'warning'
}

export interface StoppedRecording {
  sessionId: string
  /** The corrected transcript; empty when there is none, or none yet. */
  text: string
  durationMs: number
}
