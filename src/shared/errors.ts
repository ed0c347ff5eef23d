import { ErrorCode } from './error-codes.ts'

export { ErrorCode }

export type ErrorDetails = Record<string, unknown>

export interface SerializedError {
  code: number
  message: string
  details?: ErrorDetails
}

/** The one exception type for expected failures; its code survives every layer up to the page. */
export class VyraError extends Error {
  readonly code: number
  readonly details?: ErrorDetails

  constructor(code: number, message: string, details?: ErrorDetails) {
    super(message)
    this.name = 'VyraError'
    this.code = code
    if (details !== undefined) this.details = details
  }

  toJSON(): SerializedError {
    return serialize(this.code, this.message, this.details)
  }

  static fromJSON(json: SerializedError): VyraError {
    return new VyraError(json.code, json.message, json.details)
  }
}

export type IPCSuccess<Data> = { success: true; data: Data }
export type IPCFailure = { success: false; error: SerializedError }

/** The answer of every request that a page makes. */
export type IPCResult<Data = unknown> = IPCSuccess<Data> | IPCFailure

export function ipcSuccess(): IPCSuccess<undefined>
export function ipcSuccess<Data>(data: Data): IPCSuccess<Data>
export function ipcSuccess(data?: unknown): IPCSuccess<unknown> {
  return data === undefined ? ({ success: true } as IPCSuccess<unknown>) : { success: true, data }
}

export function ipcError(code: number, message: string, details?: ErrorDetails): IPCFailure {
  return { success: false, error: serialize(code, message, details) }
}

/** What a caught value says about its cause, whatever was thrown. */
export function causeOf(thrown: unknown): string {
  if (!(thrown instanceof Error)) return String(thrown)
  // The HTTP client says "fetch failed" whatever happened, and nothing at all where it tried several addresses.
  const { message, cause } = thrown
  const own = message || (thrown instanceof AggregateError && thrown.errors.length > 0 ? causeOf(thrown.errors[0]) : '')
  return cause instanceof Error ? `${own}: ${causeOf(cause)}` : own
}

/** Keeps a VyraError from below as it is; anything else becomes one of `code` with `prefix: cause`. */
export function wrapError(thrown: unknown, code: number, prefix: string): VyraError {
  return thrown instanceof VyraError ? thrown : new VyraError(code, `${prefix}: ${causeOf(thrown)}`)
}

function serialize(code: number, message: string, details?: ErrorDetails): SerializedError {
  return details === undefined ? { code, message } : { code, message, details }
}
