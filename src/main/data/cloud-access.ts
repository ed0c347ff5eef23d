import type { TextKey } from '../../shared/texts/text-key.ts'

interface FunctionFailure {
  data: null
  error: { message: string }
}

/** What callers of the backend's functions need of the cloud account, and no more. */
export interface CloudSyncCredentials {
  hasCredentials(): boolean
  accessToken(): Promise<string | null>
  invoke(
    name: string,
    body: unknown,
    options?: { signal?: AbortSignal; timeoutMs?: number },
  ): Promise<{ data: unknown; error: null } | FunctionFailure>
  invokeStream(
    name: string,
    body: unknown,
    signal?: AbortSignal,
  ): Promise<{ stream: ReadableStream<Uint8Array>; error: null } | { stream: null; error: { message: string } }>
}

interface CloudAccess extends CloudSyncCredentials {
  getSupabaseUrl(): string
  getAnonKey(): string
  createHistoryAudioUrl(historyId: string): Promise<string | null>
}

/** Why a function of the backend gave no answer: a refusal begins with its status or is the server's JSON. */
export function reasonOfCloudFailure(message: string): TextKey {
  if (/401|unauthorized|auth|session|signed|not connected|로그인/i.test(message)) return 'error.signIn'
  if (message.includes('429')) return 'error.quota'
  if (/model_not_allowed|403/.test(message)) return 'error.modelNotAllowed'
  return /^(?:\d{3}:|\{)/.test(message) ? 'error.serverFailed' : 'error.offline'
}

const SIGNED_OUT = { message: 'The cloud account is not connected' }

/** The way to the signed-in account for those below it; start-up connects it, and until then nobody is signed in. */
export const cloudSyncCredentials: CloudAccess = {
  hasCredentials: () => false,
  accessToken: async () => null,
  invoke: async () => ({ data: null, error: SIGNED_OUT }),
  invokeStream: async () => ({ stream: null, error: SIGNED_OUT }),
  getSupabaseUrl: () => '',
  getAnonKey: () => '',
  createHistoryAudioUrl: async () => null,
}

export function connectCloudAccess(source: CloudAccess): void {
  Object.assign(cloudSyncCredentials, source)
}
