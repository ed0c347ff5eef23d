import type { Session, SupabaseClient } from '@supabase/supabase-js'
import { type HttpClient, patientFetch } from '../system/http-client.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { cloudBackend } from './backend-config.ts'

/** A start of the program waits for the answer. */
const AUTH_TIMEOUT_MS = 30_000
/** A long recording over a slow line takes more than the client's own 300 s. */
const STORAGE_TIMEOUT_MS = 3_600_000
/** The longest that whoever leaves an account waits for each answer of a silent server. */
export const GOODBYE_MS = 5000

/**
 * A connection to the backend for one sign-in and the session that comes of it. It keeps the session in memory
 * alone and refreshes it by itself, until it is closed.
 */
export async function openAccountClient(): Promise<SupabaseClient> {
  // Loaded only by those who use an account.
  const { createClient } = await import('@supabase/supabase-js')
  return createClient(cloudBackend.url, cloudBackend.publishableKey, {
    auth: {
      persistSession: false,
      autoRefreshToken: true,
      detectSessionInUrl: false,
      flowType: cloudBackend.acceptsTokensInLinks ? 'implicit' : 'pkce',
    },
    // The outbox knows when to try again.
    db: { retry: false },
    global: { fetch: fetchAsAccount },
  })
}

/**
 * While a session can't be renewed, the client asks with the public key instead, and a stranger is shown empty
 * tables: all that is here would look deleted.
 */
const fetchAsAccount: typeof fetch = async (address, request) => {
  if (String(address).includes('/auth/v1/')) {
    return fetch(address, { ...request, signal: AbortSignal.timeout(AUTH_TIMEOUT_MS) })
  }
  const isStranger = new Headers(request?.headers).get('authorization') === `Bearer ${cloudBackend.publishableKey}`
  if (isStranger) throw new TypeError('fetch failed: no valid session')
  if (!String(address).includes('/storage/v1/')) return fetch(address, request)
  const patient = { ...request, signal: AbortSignal.timeout(STORAGE_TIMEOUT_MS) } as Parameters<HttpClient>[1]
  return patientFetch(String(address), patient) as unknown as Promise<Response>
}

/** Nobody refreshes or hands out the tokens any more, whatever the server answers. */
export async function closeAccountClient(client: SupabaseClient): Promise<void> {
  await withTimeLimit(
    client.auth.signOut({ scope: 'local' }).catch(() => {}),
    GOODBYE_MS,
    () => {},
  )
  await client.auth.stopAutoRefresh().catch(() => {})
  await client.removeAllChannels().catch(() => {})
}

export interface AccountConnection {
  client: SupabaseClient
  userId: string
}

export interface HeldAccount {
  client: SupabaseClient
  session: Session
}
