import { EventEmitter } from 'node:events'
import type { CloudSyncState, CloudUser, SyncEntity, SyncRunSummary } from '../../shared/cloud/cloud-account.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'

const NOT_CONFIGURED = 'Cloud Sync가 설정되지 않았습니다'
const SIGN_IN_FIRST = '로그인이 필요합니다'

interface CloudSyncEvents {
  'auth-changed': [event: { user: CloudUser | null }]
  'sync-progress': [progress: { current: number; total: number; table: string }]
  'sync-complete': [summary: SyncRunSummary]
  'sync-error': [event: { error: string }]
  'data-changed': [event: { entities: SyncEntity[] }]
}

interface FunctionFailure {
  data: null
  error: { message: string }
}

/** The cloud account isn't part of this version: signed out for good, and nothing is queued for upload. */
export class CloudSyncService extends EventEmitter<CloudSyncEvents> {
  async init(): Promise<void> {}
  peekStoredAccountUserId(): string | null {
    return null
  }
  isEnabled(): boolean {
    return false
  }
  isAuthenticated(): boolean {
    return false
  }
  isApplyingRemoteSettings(): boolean {
    return false
  }
  getUser(): CloudUser | null {
    return null
  }
  getSupabaseUrl(): string {
    return ''
  }
  getAnonKey(): string {
    return ''
  }
  async getAccessToken(): Promise<string | null> {
    return null
  }
  async invokeFunction(
    _name: string,
    _body: unknown,
    _options?: { signal?: AbortSignal; timeoutMs?: number },
  ): Promise<{ data: unknown; error: null } | FunctionFailure> {
    return { data: null, error: { message: NOT_CONFIGURED } }
  }
  async invokeFunctionStream(
    _name: string,
    _body: unknown,
    _signal?: AbortSignal,
  ): Promise<{ stream: ReadableStream<Uint8Array>; error: null } | { stream: null; error: { message: string } }> {
    return { stream: null, error: { message: NOT_CONFIGURED } }
  }

  pushOne(_entity: SyncEntity, _id: string): void {}
  pushDelete(_entity: SyncEntity, _id: string): void {}
  async createHistoryAudioUrl(_historyId: string): Promise<string | null> {
    return null
  }

  async startSignIn(_provider: string): Promise<void> {
    throw new VyraError(ErrorCode.LLMServerUnreachable, NOT_CONFIGURED)
  }
  async handleAuthTokens(_tokens: { accessToken: string; refreshToken: string }): Promise<void> {
    throw new VyraError(ErrorCode.LLMServerUnreachable, NOT_CONFIGURED)
  }
  async handleAuthCallback(_code: string): Promise<void> {
    throw new VyraError(ErrorCode.LLMServerUnreachable, NOT_CONFIGURED)
  }
  async signOut(): Promise<void> {}
  async pushAll(): Promise<SyncRunSummary> {
    throw new VyraError(ErrorCode.LLMServerUnreachable, SIGN_IN_FIRST)
  }
  async pullAll(): Promise<SyncRunSummary> {
    throw new VyraError(ErrorCode.LLMServerUnreachable, SIGN_IN_FIRST)
  }

  getState(): CloudSyncState {
    return {
      authenticated: false,
      userEmail: null,
      lastSyncAt: null,
      syncing: false,
      pendingChanges: 0,
      failedChanges: 0,
    }
  }
}

let service: CloudSyncService | undefined
export function getCloudSyncService(): CloudSyncService {
  service ??= new CloudSyncService()
  return service
}
