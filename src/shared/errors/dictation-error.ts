import { classifyZaredError, MESSAGE_KEY } from '../dictation/voice-errors.ts'
import type { SerializedError } from '../errors.ts'
import type { Translate } from '../texts/text-key.ts'
import { errorText } from './explain-error.ts'

/** What a failed dictation tells: the reason that is known, else its kind in its own words. */
export function dictationErrorText(error: Pick<SerializedError, 'code' | 'reason'>, t: Translate): string {
  const id = classifyZaredError(error.code)
  if (!id) return errorText(error, t)
  const ofKind = t(MESSAGE_KEY[id])
  if (!error.reason) return ofKind
  // That nothing was inserted, no reason from the language model says.
  return id === 'llmFailed' ? `${ofKind} ${errorText(error, t)}` : errorText(error, t)
}
