import type { Failure, IPCResult } from '../../shared/errors.ts'
import type { TextParameters } from '../../shared/texts/lookup.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { answerOf } from '../desktop-api.ts'

export type SaveOutcome = { ok: true } | { ok: false; error: Failure }

export type EditResult =
  | { status: 'saved' }
  | { status: 'skipped'; reason?: 'read-only-view' | 'no-change' }
  | { status: 'failed'; error: Failure }

export async function outcomeOf(request: Promise<IPCResult<unknown>>): Promise<SaveOutcome> {
  const answer = await answerOf(request)
  return answer.success ? { ok: true } : { ok: false, error: answer.error }
}

/** What a model has to tell; the page says it in the user's language. */
export interface Report {
  key: TextKey
  values?: TextParameters
  error?: Failure
  severity?: 'error' | 'success'
  /** The meeting that it is about, for who wants to see it. */
  meetingId?: string
}
