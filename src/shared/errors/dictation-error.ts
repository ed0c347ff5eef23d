import { classifyZaredError, MESSAGE_KEY } from '../dictation/voice-errors.ts'
import type { SerializedError } from '../errors.ts'
import type { Translate } from '../texts/text-key.ts'
import { errorText } from './explain-error.ts'

interface DictationFailure extends Pick<SerializedError, 'code' | 'reason'> {
  severity?: 'error' | 'warning'
}

/** What a failed dictation tells: the reason that is known, else its kind in its own words. */
export function dictationErrorText(error: DictationFailure, t: Translate): string {
  // Whoever doesn't know that the words are there says them again.
  if (error.severity === 'warning') return `${t('zared.warning.llmSkipped')} ${errorText(error, t)}`
  const id = classifyZaredError(error.code)
  if (!id) return errorText(error, t)
  const ofKind = t(MESSAGE_KEY[id])
  if (!error.reason) return ofKind
  // That nothing was inserted, no reason from the language model says.
  return id === 'llmFailed' ? `${ofKind} ${errorText(error, t)}` : errorText(error, t)
}
