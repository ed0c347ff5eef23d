import type { Translate } from '../texts/text-key.ts'

/** What a failed meeting keeps in its row, for the log and for other devices. */
export const STORED_FAILURES = {
  interrupted: 'Recording was interrupted before it was saved',
  transcription: 'Transcription failed during recording',
} as const

/** What its page says of it. Other causes are stored in the words in which they were told when they happened. */
export function storedFailureText(message: string | null, t: Translate): string {
  if (message === STORED_FAILURES.interrupted) return t('meetings.failure.interrupted')
  if (message === STORED_FAILURES.transcription) return t('meetings.failure.transcription')
  return message || t('meetings.error.processing.message')
}
