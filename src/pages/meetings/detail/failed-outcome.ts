import { unsentFailure } from '../../../shared/errors.ts'
import type { SaveOutcome } from '../answers.ts'

export function failedOutcome(thrown: unknown): SaveOutcome {
  return { ok: false, error: unsentFailure(thrown) }
}
