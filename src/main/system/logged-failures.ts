import { causeOf } from '../../shared/errors.ts'
import type { CategoryLogger } from './logger.ts'

/** Writes a failure to this log on its way to whoever asked. */
export function loggedBy(log: CategoryLogger) {
  return async <Answer>(failure: string, work: () => Answer | Promise<Answer>): Promise<Answer> => {
    try {
      return await work()
    } catch (thrown) {
      log.error(failure, causeOf(thrown))
      throw thrown
    }
  }
}

/** For what may fail without harm: the failure goes to this log, and another answer takes its place. */
export function attemptBy(log: CategoryLogger) {
  return <Answer>(failure: string, otherwise: Answer, work: () => Answer): Answer => {
    try {
      return work()
    } catch (thrown) {
      log.warn(`${failure}: ${causeOf(thrown)}`)
      return otherwise
    }
  }
}
