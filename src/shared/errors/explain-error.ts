import { type Failure, reasonOf } from '../errors.ts'
import { joinSentences } from '../texts/join-sentences.ts'
import type { TextKey, Translate } from '../texts/text-key.ts'

interface Explanation {
  whatHappened: string
  /** Empty where nothing can be done. */
  whatNext: string
}

/** What a person reads of a failure, whatever was thrown or answered. */
export function explainError(error: unknown, t: Translate): Explanation {
  const { key, values } = reasonOf(error) ?? { key: 'error.general' }
  const next = `${key}.next`
  const whatNext = t(next as TextKey, values)
  return { whatHappened: t(key, values), whatNext: whatNext === next ? '' : whatNext }
}

/** The same in one line, also for the end of "Couldn't export: …". */
export function errorText(error: unknown, t: Translate): string {
  const { whatHappened, whatNext } = explainError(error, t)
  return joinSentences(whatHappened, whatNext)
}

/** For texts that advise to try again, which is of no use on a full disk: the reason instead, where there is one. */
export function reasonOr(otherwise: TextKey, error: Failure, t: Translate): string {
  return error.reason ? errorText(error, t) : t(otherwise)
}
