import { causeOf } from '../../../shared/errors.ts'
import type { SaveOutcome } from '../answers.ts'

export function failedOutcome(thrown: unknown): SaveOutcome {
  return { ok: false, error: { code: null, message: causeOf(thrown) } }
}
