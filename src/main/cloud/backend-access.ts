import type { HeldAccount } from './account-client.ts'
import { AUDIO_BUCKET } from './audio-sync.ts'
import {
  type FunctionAnswer,
  type FunctionOptions,
  type FunctionStream,
  invokeFunction,
  invokeFunctionStream,
} from './edge-functions.ts'

const AUDIO_LINK_SECONDS = 300
const NO_SESSION = 'No active session — 로그인 필요'

/** What other features get of the backend in the name of whoever is signed in at that moment. */
export class BackendAccess {
  readonly #current: () => HeldAccount | null

  constructor(current: () => HeldAccount | null) {
    this.#current = current
  }

  async accessToken(): Promise<string | null> {
    const account = this.#current()
    if (!account) return null
    const token = await account.session.accessToken().catch(() => null)
    return this.#current() === account ? token : null
  }

  async invoke(name: string, body: unknown, options?: FunctionOptions): Promise<FunctionAnswer> {
    const token = await this.accessToken()
    return token ? invokeFunction(token, name, body, options) : { data: null, error: { message: NO_SESSION } }
  }

  async invokeStream(name: string, body: unknown, signal?: AbortSignal): Promise<FunctionStream> {
    const token = await this.accessToken()
    return token ? invokeFunctionStream(token, name, body, signal) : { stream: null, error: { message: NO_SESSION } }
  }

  /** For a recording that another device made. */
  async createHistoryAudioUrl(historyId: string): Promise<string | null> {
    const account = this.#current()
    if (!account) return null
    const { client, session } = account
    const userId = session.tokens.user.id
    const { data } = await client
      .from('audio_files')
      .select('storage_key,upload_status')
      .eq('user_id', userId)
      .eq('history_id', historyId)
      .eq('upload_status', 'uploaded')
      .order('created_at', { ascending: false })
      .limit(1)
    const key: unknown = data?.[0]?.storage_key
    if (typeof key !== 'string' || !key.startsWith(`${userId}/`)) return null
    const signed = await client.storage.from(AUDIO_BUCKET).createSignedUrl(key, AUDIO_LINK_SECONDS)
    return signed.data?.signedUrl ?? null
  }
}
