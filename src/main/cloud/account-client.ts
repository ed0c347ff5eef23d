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
    global: { fetch: send },
  })
}

async function send(address: Parameters<typeof fetch>[0], request: RequestInit = {}): Promise<Response> {
  const limit = longestSending(String(address), request.body)
  const own = (limit ? { ...request, signal: AbortSignal.timeout(limit) } : request) as Parameters<HttpClient>[1]
  return (await (limit ? patientFetch : promptFetch)(String(address), own)) as unknown as Response
}

/** Else the client counts the time in which a long text goes out as the server's silence, and sends it for ever. */
function longestSending(address: string, body: RequestInit['body']): number | undefined {
  if (address.includes('/storage/v1/')) return STORAGE_TIMEOUT_MS
  // A millisecond for each letter.
  return typeof body === 'string' && body.length > SHORT_TEXT ? 60_000 + body.length : undefined
}
