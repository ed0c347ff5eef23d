import type { AudioState, RecognitionState } from '../../shared/constants.ts'
import type { ZaredSession } from '../../shared/dictation/session.ts'
import type { VyraError } from '../../shared/errors.ts'

export type CancelReason = 'too-short' | 'timeout' | 'user'

export interface ZaredEvents {
  'session-started': [{ session: ZaredSession }]
  /** A key was pressed to speak while the last sentence is still being worked on. */
  'pressed-too-early': []
  phase: [{ phase: 'recording' | 'thinking'; sessionId: string }]
  /** The microphone hears: now its speaker may begin. */
  listening: []
  'recognition-state-changed': [{ previous: RecognitionState; current: RecognitionState }]
  'audio-state-changed': [{ previous: AudioState; current: AudioState }]
  'audio-level': [{ level: number }]
  'partial-transcript': [{ text: string; sessionId: string }]
  'transcription-update': [{ text: string; isFinal: true }]
  'session-completed': [{ session: ZaredSession; finalText: string; audioPath: string | null; willInsert: boolean }]
  'text-inserted': [{ sessionId: string }]
  'insert-failed': [{ text: string; sessionId: string }]
  'session-cancelled': [{ session: ZaredSession; reason: CancelReason }]
  error: [{ error: VyraError; session: ZaredSession | null; severity?: 'warning' }]
}
