import type { SupabaseClient } from '@supabase/supabase-js'
import { type HttpClient, patientFetch, promptFetch } from '../system/http-client.ts'
import type { AccountSession } from './account-session.ts'
import { cloudBackend } from './backend-config.ts'

/** A long recording over a slow line takes more than the client's own 300 s. */
const STORAGE_TIMEOUT_MS = 3_600_000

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

function send(address: string, request: RequestInit | undefined): Promise<Response> {
  const isStorage = address.includes('/storage/v1/')
  const own = (
    isStorage ? { ...request, signal: AbortSignal.timeout(STORAGE_TIMEOUT_MS) } : request
  ) as Parameters<HttpClient>[1]
  return (isStorage ? patientFetch : promptFetch)(address, own) as unknown as Promise<Response>
}
