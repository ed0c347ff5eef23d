import { ErrorCode } from './error-codes.ts'
import { reasonOfCode } from './errors/code-reasons.ts'
import { reasonOfSystem } from './errors/system-reasons.ts'
import type { TextParameters } from './texts/lookup.ts'
import type { TextKey } from './texts/text-key.ts'

export { ErrorCode }

type ErrorDetails = Record<string, unknown>

/**
 * What a person reads of a failure: a text, and with the key's "….next" beside it also what to do.
 * Its values are things that people know, such as a file's name; never a path, a code or a raw cause.
 */
export interface Reason {
  key: TextKey
  values?: TextParameters
}

export interface SerializedError {
  code: number
  /** For the log. Pages show what `errorText` makes of the error. */
  message: string
  details?: ErrorDetails
  reason?: Reason
}

/** A failure as a page has it; without a code when its request never reached the main process. */
export type Failure = Omit<SerializedError, 'code'> & { code: number | null }

/** The one exception type for expected failures; its code survives every layer up to the page. */
export class VyraError extends Error {
  readonly code: number
  readonly details?: ErrorDetails
  reason?: Reason

  constructor(code: number, message: string, details?: ErrorDetails) {
    super(message)
    this.name = 'VyraError'
    this.code = code
    if (details !== undefined) this.details = details
  }

  /** Says what the user reads, where the code's own text would be too vague. */
  because(key: TextKey, values?: TextParameters): this {
    this.reason = values === undefined ? { key } : { key, values }
    return this
  }

  toJSON(): SerializedError {
    return serialize(this.code, this.message, this.details, this.reason)
  }

  static fromJSON(json: SerializedError): VyraError {
    const error = new VyraError(json.code, json.message, json.details)
    if (json.reason) error.reason = json.reason
    return error
  }
}

type IPCSuccess<Data> = { success: true; data: Data }
export type IPCFailure = { success: false; error: SerializedError }

/** The answer of every request that a page makes. */
export type IPCResult<Data = unknown> = IPCSuccess<Data> | IPCFailure

export function ipcSuccess(): IPCSuccess<undefined>
export function ipcSuccess<Data>(data: Data): IPCSuccess<Data>
export function ipcSuccess(data?: unknown): IPCSuccess<unknown> {
  return data === undefined ? ({ success: true } as IPCSuccess<unknown>) : { success: true, data }
}

export function ipcError(code: number, message: string, details?: ErrorDetails, reason?: Reason): IPCFailure {
  return { success: false, error: serialize(code, message, details, reason) }
}

/** What a caught value says about its cause, whatever was thrown. */
export function causeOf(thrown: unknown): string {
  if (!(thrown instanceof Error)) return String(thrown)
  // The HTTP client says "fetch failed" whatever happened, and nothing at all where it tried several addresses.
  const { message, cause } = thrown
  const own = message || (thrown instanceof AggregateError && thrown.errors.length > 0 ? causeOf(thrown.errors[0]) : '')
  return cause instanceof Error ? `${own}: ${causeOf(cause)}` : own
}

/** For whatever a request threw on its way to the main process. */
export function unsentFailure(thrown: unknown): Failure {
  return { code: null, message: causeOf(thrown) }
}

/** The closest reason that a failure has for the user, from whichever layer; none when nothing tells it. */
export function reasonOf(failure: unknown): Reason | undefined {
  if (typeof failure !== 'object' || failure === null) return undefined
  const { reason, code, cause, errors } = failure as Partial<SerializedError> & { cause?: unknown; errors?: unknown }
  if (typeof reason === 'object' && reason !== null) return reason
  // Other errors have numbers of their own, such as an HTTP status.
  const isOurs = typeof code === 'number' && (failure instanceof VyraError || !(failure instanceof Error))
  const key = reasonOfSystem(failure) ?? (isOurs ? reasonOfCode(code) : undefined)
  if (key && key !== 'error.general') return { key }
  return reasonOf(cause ?? (Array.isArray(errors) ? errors[0] : undefined))
}

/** An error of `code` that says `prefix: cause`, and keeps the reason of what was caught. */
export function errorFrom(thrown: unknown, code: number, prefix?: string): VyraError {
  const error = new VyraError(code, prefix ? `${prefix}: ${causeOf(thrown)}` : causeOf(thrown))
  const reason = reasonOf(thrown)
  if (reason) error.reason = reason
  return error
}

/** Keeps a VyraError from below as it is; anything else becomes one of `code`. */
export function wrapError(thrown: unknown, code: number, prefix?: string): VyraError {
  return thrown instanceof VyraError ? thrown : errorFrom(thrown, code, prefix)
}

function serialize(code: number, message: string, details?: ErrorDetails, reason?: Reason): SerializedError {
  return { code, message, ...(details && { details }), ...(reason && { reason }) }
}
