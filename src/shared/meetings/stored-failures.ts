import type { TextKey } from '../texts/text-key.ts'

/** What a failed meeting keeps in its row, for the log and for other devices. */
export const STORED_FAILURES = {
  interrupted: 'Recording was interrupted before it was saved',
  transcription: 'Transcription failed during recording',
} as const

/** What its page says of it; other causes were told when they happened. */
export function storedFailureKey(message: string | null): TextKey {
  if (message === STORED_FAILURES.interrupted) return 'meetings.failure.interrupted'
  if (message === STORED_FAILURES.transcription) return 'meetings.failure.transcription'
  return 'meetings.error.processing.message'
}
