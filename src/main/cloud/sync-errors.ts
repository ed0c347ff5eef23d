import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'

/** A refusal or failure of the server. */
export class SyncRemoteError extends Error {
  override readonly name = 'SyncRemoteError'
  /** The database's own code where there is one; "network" when nobody answered. */
  readonly code: string
  /** Whether the same request may succeed later. */
  readonly retryable: boolean

  constructor(message: string, code: string, retryable: boolean) {
    super(message)
    this.code = code
    this.retryable = retryable
  }
}

/** Ends a run at once; whoever catches errors on the way lets this one pass. */
export class SyncAbortedError extends Error {
  override readonly name = 'SyncAbortedError'

  constructor() {
    super('Sync aborted: engine disposed or user DB switched')
  }
}

const NO_ANSWER = /fetch failed|network|econnreset|etimedout|enotfound|socket hang up/
/** A parent that is still to come, a conflict between transactions, an overloaded server. */
const PASSING_CODES = ['23503', 'P0002', '40001', '40P01', '57014', '53300', 'PT409']

export function toSyncRemoteError(failure: unknown): SyncRemoteError {
  if (failure instanceof SyncRemoteError) return failure
  const members: Record<string, unknown> = isRecord(failure) || failure instanceof Error ? { ...failure } : {}
  const code = typeof members.code === 'string' ? members.code : ''
  const message = typeof members.message === 'string' ? members.message : causeOf(failure)
  const status = typeof members.status === 'number' ? members.status : 0
  if (members.status === 0 || NO_ANSWER.test(message.toLowerCase())) {
    return new SyncRemoteError(message, 'network', true)
  }
  const isPassing = PASSING_CODES.includes(code) || status >= 500 || status === 401 || /^(PGRST[03]|$)/.test(code)
  return new SyncRemoteError(message, code || 'unknown', isPassing)
}

/** Comes between the answer of a server and a local write. */
export function assertCurrent(context: { isCurrent(): boolean }): void {
  if (!context.isCurrent()) throw new SyncAbortedError()
}

export function passAbort(thrown: unknown): void {
  if (thrown instanceof SyncAbortedError) throw thrown
}
