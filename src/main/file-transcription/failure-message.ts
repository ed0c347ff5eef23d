import { classifyZaredError, MESSAGE_KEY } from '../../shared/dictation/voice-errors.ts'
import { causeOf, VyraError } from '../../shared/errors.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

/** Failures of the recogniser are told as a dictation tells them; all others in their own words. */
export function describeFailure(thrown: unknown): string {
  const id = thrown instanceof VyraError ? classifyZaredError(thrown.code) : null
  return id ? getPopupTranslator()(MESSAGE_KEY[id]) : causeOf(thrown)
}
