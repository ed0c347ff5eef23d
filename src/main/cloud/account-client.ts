import type { SupabaseClient } from '@supabase/supabase-js'
import { type HttpClient, patientFetch, promptFetch } from '../system/http-client.ts'
import type { AccountSession } from './account-session.ts'
import { cloudBackend } from './backend-config.ts'

/** A long recording over a slow line takes more than the client's own 300 s. */
const STORAGE_TIMEOUT_MS = 3_600_000
const SHORT_TEXT = 20_000

export interface AccountConnection {
  client: SupabaseClient
  userId: string
}

export interface HeldAccount {
  client: SupabaseClient
  session: AccountSession
}

/** The account's tables, recordings and notices, always asked for in its name. */
export async function openAccountClient(session: AccountSession): Promise<SupabaseClient> {
  // Loaded only by those who use an account.
  const { createClient } = await import('@supabase/supabase-js')
  return createClient(cloudBackend.url, cloudBackend.publishableKey, {
    // Throws while there is no valid token. As a stranger the client would be shown empty tables, and all that is
    // here would look deleted.
    accessToken: () => session.accessToken(),
    // The outbox knows when to try again.
    db: { retry: false },
    global: { fetch: fetchFor(session) },
  })
}

/** A clock that was set during a long sleep can hide that a token is too old; the server's refusal shows it. */
function fetchFor(session: AccountSession): typeof fetch {
  return async (address, request) => {
    const response = await send(String(address), request)
    if (response.status !== 401) return response
    const headers = new Headers(request?.headers)
    const refused = headers.get('authorization')?.replace('Bearer ', '') ?? ''
    const token = await session.replaceToken(refused).catch(() => null)
    if (!token) return response
    // Its connection is free again only then.
    await response.body?.cancel()
    headers.set('authorization', `Bearer ${token}`)
    return send(String(address), { ...request, headers })
  }
}

async function send(address: string, request: RequestInit | undefined): Promise<Response> {
  const limit = longestSending(address, request?.body)
  const own = (limit ? { ...request, signal: AbortSignal.timeout(limit) } : request) as Parameters<HttpClient>[1]
  const response = await (limit ? patientFetch : promptFetch)(address, own)
  if (isStrangers(response)) {
    await response.body?.cancel()
    // The words by which a dead network is known.
    throw new TypeError('fetch failed: somebody else answers in the place of the backend')
  }
  return response as unknown as Response
}

/** A hotel's network shows its own page, and the client takes a refusal without a word for success. */
function isStrangers({ status, headers }: Awaited<ReturnType<HttpClient>>): boolean {
  const type = headers.get('content-type') ?? ''
  return type.includes('text/html') || (status === 404 && !type.includes('json'))
}

/** Else the client counts the time in which a long text goes out as the server's silence, and sends it for ever. */
function longestSending(address: string, body: RequestInit['body']): number | undefined {
  if (address.includes('/storage/v1/')) return STORAGE_TIMEOUT_MS
  // A millisecond for each letter.
  return typeof body === 'string' && body.length > SHORT_TEXT ? 60_000 + body.length : undefined
}
