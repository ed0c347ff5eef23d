import { classifyZaredError, MESSAGE_KEY } from '../dictation/voice-errors.ts'
import type { SerializedError } from '../errors.ts'
import { joinSentences } from '../texts/join-sentences.ts'
import type { Translate } from '../texts/text-key.ts'
import { errorText } from './explain-error.ts'

interface DictationFailure extends Pick<SerializedError, 'code' | 'reason'> {
  severity?: 'error' | 'warning'
}

/** What a failed dictation tells: the reason that is known, else its kind in its own words. */
export function dictationErrorText(error: DictationFailure, t: Translate): string {
  // Whoever doesn't know that the words are there says them again.
  if (error.severity === 'warning') return joinSentences(t('zared.warning.llmSkipped'), errorText(error, t))
  const id = classifyZaredError(error.code)
  if (!id) return errorText(error, t)
  // That nothing was inserted, no reason from the language model says.
  if (id === 'llmFailed') return joinSentences(t(MESSAGE_KEY[id]), errorText(error, t))
  return error.reason ? errorText(error, t) : t(MESSAGE_KEY[id])
}
