import type { CloudUser } from '../../shared/cloud/cloud-account.ts'
import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { cloudBackend } from './backend-config.ts'

/** What the sign-in service answers, as far as it counts here. */
export interface SessionTokens {
  access_token: string
  refresh_token: string
  /** In seconds from now, which a computer with a wrong clock understands as well. */
  expires_in: number
  user: CloudUser
}

/** A start of the program waits for the answer. */
const RENEWAL_TIMEOUT_MS = 30_000
/** The longest that whoever leaves an account waits for each answer of a silent server. */
export const GOODBYE_MS = 5000
/** The service is overloaded, or is just answering the same question. */
const PASSING_STATUSES = [408, 409, 425, 429]

/** The sign-in service's own word that there is no such session any more. */
export class SessionOverError extends Error {
  override readonly name = 'SessionOverError'
}

/** No token for now. Whoever syncs takes it for a dead network and tries again later. */
export class NoTokenError extends TypeError {
  override readonly name = 'NoTokenError'

  constructor(reason: string) {
    super(`fetch failed: no valid session, ${reason}`)
  }
}

/**
 * Trades a refresh token for the next tokens. Only the service's own refusal ends a session: a busy server or a
 * stranger in between, such as the sign-in page of a hotel, must not cost the user a new sign-in.
 */
export async function requestTokens(refreshToken: string): Promise<SessionTokens> {
  const response = await ask('token?grant_type=refresh_token', {
    body: JSON.stringify({ refresh_token: refreshToken }),
    signal: AbortSignal.timeout(RENEWAL_TIMEOUT_MS),
  })
  const { ok, status } = response
  const answer = parseJsonOrNull(await response.text())
  if (ok && isTokens(answer)) return answer
  if (status >= 400 && status < 500 && !PASSING_STATUSES.includes(status) && isOwnRefusal(answer)) {
    throw new SessionOverError(`The sign-in service answers ${status}: ${JSON.stringify(answer)}`)
  }
  throw new NoTokenError(`the sign-in service answers ${status}`)
}

export async function endSession(accessToken: string): Promise<void> {
  const headers = { Authorization: `Bearer ${accessToken}` }
  await ask('logout?scope=local', { headers, signal: AbortSignal.timeout(GOODBYE_MS) })
}

function ask(path: string, { headers, ...request }: RequestInit): Promise<Response> {
  return fetch(`${cloudBackend.url}/auth/v1/${path}`, {
    ...request,
    method: 'POST',
    headers: { apikey: cloudBackend.publishableKey, 'Content-Type': 'application/json', ...headers },
  })
}

function isTokens(answer: unknown): answer is SessionTokens {
  if (!isRecord(answer) || !isRecord(answer.user)) return false
  const texts = [answer.access_token, answer.refresh_token, answer.user.id]
  return texts.every((text) => typeof text === 'string' && text !== '') && typeof answer.expires_in === 'number'
}

/** A gateway in front of the service refuses in other words. */
function isOwnRefusal(answer: unknown): boolean {
  if (!isRecord(answer)) return false
  return [answer.error_code, answer.code, answer.error_description].some((text) => typeof text === 'string')
}
