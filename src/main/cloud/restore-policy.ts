const RESTORE_RETRY_DELAYS_MS = [15_000, 30_000, 60_000, 120_000, 300_000] as const

/**
 * Only the auth service's own refusal ends a session. A busy server, a dead network or anything unexplained
 * passes, and must not cost the user a new sign-in.
 */
export function classifySessionRestoreFailure(failure: unknown): 'invalid' | 'transient' {
  const { name, status } = Object(failure) as { name?: unknown; status?: unknown }
  return name === 'AuthApiError' && isDefinitiveRejection(status) ? 'invalid' : 'transient'
}

function isDefinitiveRejection(status: unknown): boolean {
  return typeof status === 'number' && status >= 400 && status < 500 && status !== 408 && status !== 429
}

export function sessionRestoreRetryDelayMs(attempt: number): number {
  return RESTORE_RETRY_DELAYS_MS[attempt] ?? RESTORE_RETRY_DELAYS_MS[4]
}
