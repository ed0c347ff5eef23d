import type { SupabaseClient } from '@supabase/supabase-js'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { openExternalSafe } from '../windows/web-contents-hardening.ts'
import { closeAccountClient, openAccountClient } from './account-client.ts'

const log = getLogger('CloudSyncService')

const REDIRECT = 'vyra-voice://auth-callback'
const WINDOW_MS = 600_000

export function refused(message: string): VyraError {
  return new VyraError(ErrorCode.LLMProcessingFailed, message)
}

/**
 * The way through the browser and back. One sign-in that was started here admits one link, for a while: any
 * other comes from somebody else.
 */
export class StartedSignIn {
  #pending: { client: SupabaseClient; until: number } | null = null

  async start(provider: string): Promise<void> {
    const client = await openAccountClient()
    const { data, error } = await client.auth.signInWithOAuth({
      provider: provider as 'google',
      options: { redirectTo: REDIRECT, skipBrowserRedirect: true },
    })
    if (error || !data.url) throw refused(`OAuth 시작 실패: ${error?.message ?? 'unknown'}`)
    this.drop()
    this.#pending = { client, until: Date.now() + WINDOW_MS }
    log.info(`Opening OAuth URL in external browser: ${provider}`)
    if (await openExternalSafe(data.url)) return
    this.drop()
    throw refused('OAuth URL is not an https URL')
  }

  /** The client that alone can use the answer. */
  take(): SupabaseClient {
    const pending = this.#pending
    this.#pending = null
    if (pending && Date.now() <= pending.until) return pending.client
    if (pending) void closeAccountClient(pending.client)
    throw refused('Ignored sign-in callback: no sign-in was started from this app')
  }

  drop(): void {
    if (this.#pending) void closeAccountClient(this.#pending.client)
    this.#pending = null
  }
}
