import type { Response } from 'undici'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { normalizeLoopbackUrl, withProtocol } from '../../shared/loopback.ts'
import { configGet } from '../settings/config-service.ts'
import { patientFetch } from '../system/http-client.ts'

const MOST_REDIRECTS = 3

/**
 * Sends a request to the server that the user runs. What it carries, a password or the user's text, was
 * meant for that server alone, so a redirect is followed only where it stays there.
 */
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
  let url = new URL(`${server}${path}`)
  for (let redirects = 0; ; redirects++) {
    const response = await patientFetch(url.href, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify(body),
      redirect: 'manual',
      signal,
    })
    const target = URL.parse(response.headers.get('location') ?? '', url.href)
    if (!REDIRECTS.includes(response.status) || !target) return response
    response.body?.cancel().catch(() => {})
    if (redirects === MOST_REDIRECTS || !isSameServer(url, target)) {
      throw new Error(`the server refers to another address, ${target.origin}`)
    }
    url = target
  }
}

/** The statuses that repeat a request as it was; the others would turn it into a plain reading one. */
const REDIRECTS = [307, 308]

function isSameServer(from: URL, to: URL): boolean {
  return to.origin === from.origin || (to.protocol === 'https:' && to.hostname === from.hostname)
}
