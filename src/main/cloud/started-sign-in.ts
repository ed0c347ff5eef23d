import type { SupabaseClient } from '@supabase/supabase-js'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { openExternalSafe } from '../windows/web-contents-hardening.ts'
import { cloudBackend } from './backend-config.ts'

const log = getLogger('CloudSyncService')

const REDIRECT = 'vyra-voice://auth-callback'
const WINDOW_MS = 600_000

export function refused(message: string): VyraError {
  return new VyraError(ErrorCode.LLMProcessingFailed, message).because('cloudSync.error.signIn')
}

/**
 * The way through the browser and back. One sign-in that was started here admits one link, for a while: any
 * other comes from somebody else.
 */
export class StartedSignIn {
  readonly #onExpired: () => void
  #pending: { client: SupabaseClient; expiry: ReturnType<typeof setTimeout> } | null = null

  constructor(onExpired: () => void) {
    this.#onExpired = onExpired
  }

  async start(provider: string): Promise<void> {
    const client = await openSignInClient()
    const { data, error } = await client.auth.signInWithOAuth({
      provider: provider as 'google',
      options: { redirectTo: REDIRECT, skipBrowserRedirect: true },
    })
    if (error || !data.url) throw refused(`OAuth 시작 실패: ${error?.message ?? 'unknown'}`)
    this.drop()
    const expiry = setTimeout(() => {
      this.#pending = null
      this.#onExpired()
    }, WINDOW_MS).unref()
    this.#pending = { client, expiry }
    log.info(`Opening OAuth URL in external browser: ${provider}`)
    try {
      if (await openExternalSafe(data.url)) return
    } catch (thrown) {
      this.drop()
      throw new VyraError(ErrorCode.LLMProcessingFailed, causeOf(thrown)).because('cloudSync.error.browser')
    }
    this.drop()
    throw refused('OAuth URL is not an https URL')
  }

  /** The client that alone can use the answer. */
  take(): SupabaseClient {
    const { client } = this.#pending ?? {}
    if (!client) throw refused('Ignored sign-in callback: no sign-in was started from this app')
    this.drop()
    return client
  }

  /** Answers whether one was under way. */
  drop(): boolean {
    const pending = this.#pending
    this.#pending = null
    clearTimeout(pending?.expiry)
    return pending !== null
  }
}

async function openSignInClient(): Promise<SupabaseClient> {
  const { createClient } = await import('@supabase/supabase-js')
  return createClient(cloudBackend.url, cloudBackend.publishableKey, {
    auth: {
      persistSession: false,
      // What comes of it is renewed elsewhere.
      autoRefreshToken: false,
      detectSessionInUrl: false,
      flowType: cloudBackend.acceptsTokensInLinks ? 'implicit' : 'pkce',
    },
  })
}
