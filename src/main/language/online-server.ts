import type { Response } from 'undici'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { normalizeLoopbackUrl, withProtocol } from '../../shared/loopback.ts'
import { configGet } from '../settings/config-service.ts'
import { patientFetch } from '../system/http-client.ts'

/** Asks the server that the user runs, and no other: the request may carry a password or the user's text. */
export async function postToOnlineServer(
  path: string,
  body: object,
  { signal, headers }: { signal: AbortSignal; headers?: Record<string, string> },
): Promise<Response> {
  const chosen = configGet('onlineApiUrl').trim()
  if (!chosen) {
    throw new VyraError(ErrorCode.LLMServerConnectionFailed, 'No online server is set').because(
      'onboarding.auth.noServer',
    )
  }
  const server = normalizeLoopbackUrl(withProtocol(chosen)).replace(/\/+$/, '')
  return patientFetch(`${server}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    redirect: 'error',
    signal,
  })
}
