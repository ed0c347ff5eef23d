import type { Session, SupabaseClient } from '@supabase/supabase-js'
import { cloudBackend } from './backend-config.ts'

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
  const isStranger = new Headers(request?.headers).get('authorization') === `Bearer ${cloudBackend.publishableKey}`
  if (isStranger && !String(address).includes('/auth/v1/')) throw new TypeError('fetch failed: no valid session')
  return fetch(address, request)
}

/** Nobody refreshes or hands out the tokens any more, whatever the server answers. */
export async function closeAccountClient(client: SupabaseClient): Promise<void> {
  await client.auth.signOut({ scope: 'local' }).catch(() => {})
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
