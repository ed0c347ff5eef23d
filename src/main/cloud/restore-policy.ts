const RETRY_DELAYS_MS = [15_000, 30_000, 60_000, 120_000, 300_000] as const

/**
 * Only the auth service's own refusal ends a session. A busy server, a dead network or anything unexplained
 * passes, and must not cost the user a new sign-in.
 */
export function isTokenRejected(failure: unknown): boolean {
  if (!(failure instanceof Error) || failure.name !== 'AuthApiError') return false
  const { status } = failure as { status?: unknown }
  return typeof status === 'number' && status >= 400 && status < 500 && status !== 408 && status !== 429
}

export function restoreRetryDelayMs(attempt: number): number {
  return RETRY_DELAYS_MS[attempt] ?? RETRY_DELAYS_MS[4]
}
