import { EventEmitter } from 'node:events'
import type { Session, SupabaseClient } from '@supabase/supabase-js'
import {
  type CloudSyncState,
  type CloudUser,
  SYNC_ENTITIES,
  type SyncEntity,
  type SyncRunSummary,
} from '../../shared/cloud/cloud-account.ts'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { closeCurrent, openLocal } from '../data/database.ts'
import { configGet, configSet, onConfigChanged } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import {
  type AccountConnection,
  closeAccountClient,
  GOODBYE_MS,
  type HeldAccount,
  openAccountClient,
} from './account-client.ts'
import { AccountSync } from './account-sync.ts'
import { BackendAccess } from './backend-access.ts'
import { cloudBackend, isCloudConfigured } from './backend-config.ts'
import { ChangeRecorder } from './change-recorder.ts'
import { DatabaseSwitch } from './database-switch.ts'
import { unregisterDesktopDevice } from './device-registration.ts'
import { classifySessionRestoreFailure, sessionRestoreRetryDelayMs } from './restore-policy.ts'
import { stopActiveCapture } from './running-captures.ts'
import { clearSessionRecord, loadSessionRecord, type SessionRecord, saveSessionRecord } from './session-token-store.ts'
import { refused, StartedSignIn } from './started-sign-in.ts'
import type { SyncProgress } from './sync-engine.ts'
import type { SyncRunResult } from './sync-types.ts'

const log = getLogger('CloudSyncService')

interface CloudSyncEvents {
  'auth-changed': [event: { user: CloudUser | null }]
  'sync-progress': [progress: SyncProgress]
  'sync-complete': [summary: SyncRunSummary]
  'sync-error': [event: { error: string }]
  'data-changed': [event: { entities: SyncEntity[] }]
}

interface SignedIn extends HeldAccount {
  sync: AccountSync
}

type Reason = 'signin' | 'restore'
type SessionAnswer = { data: { session: Session | null }; error: Error | null }

/**
 * The one owner of the user's account: whether somebody is signed in, and whose database is open. Every change
 * of that runs alone, one after the other.
 */
export class CloudSyncService extends EventEmitter<CloudSyncEvents> {
  #isInitialized = false
  #account: SignedIn | null = null
  readonly #database = new DatabaseSwitch(() => this.#announceAll())
  readonly #startedSignIn = new StartedSignIn()
  readonly backend = new BackendAccess(() => this.#account)
  readonly #changes = new ChangeRecorder({
    accountId: () => this.#account?.session.user.id ?? this.#database.offlineUserId,
    onRecorded: () => this.#account?.sync.scheduleFlush(),
  })
  #restoreTimer: ReturnType<typeof setTimeout> | undefined
  #restoreAttempt = 0
  /** Grows with each sign-in and sign-out, so that an older restore's answer is known to be late. */
  #epoch = 0
  #signOut: Promise<void> | null = null
  #transitions: Promise<unknown> = Promise.resolve()
  #lastSyncAt: number | null = null

  async init(): Promise<void> {
    if (this.#isInitialized) return
    this.#isInitialized = true
    this.#lastSyncAt = configGet('cloudSyncLastAt')
    onConfigChanged(({ key, value }) => this.#changes.recordSetting(key, value))
    const stored = loadSessionRecord()
    if (stored && isCloudConfigured()) await this.#restore(stored)
    else this.emit('auth-changed', { user: null })
    log.info('CloudSyncService initialized')
  }

  /** For start-up, which opens this account's database. What is dictated from then on waits for the session. */
  peekStoredAccountUserId(): string | null {
    this.#database.offlineUserId = loadSessionRecord()?.userId ?? null
    return this.#database.offlineUserId
  }

  isEnabled(): boolean {
    return this.#isInitialized && isCloudConfigured()
  }

  isAuthenticated(): boolean {
    return this.#account !== null
  }

  getSupabaseUrl(): string {
    return cloudBackend.url
  }

  getAnonKey(): string {
    return cloudBackend.publishableKey
  }

  getState(): CloudSyncState {
    let counts = { pending: 0, parked: 0 }
    try {
      counts = this.#account?.sync.getStatus() ?? counts
    } catch {
      // No database is open for a moment.
    }
    return {
      configured: isCloudConfigured(),
      authenticated: this.isAuthenticated(),
      userEmail: this.#account?.session.user.email ?? null,
      lastSyncAt: this.#lastSyncAt,
      syncing: this.#account?.sync.isSyncing ?? false,
      pendingChanges: counts.pending,
      failedChanges: counts.parked,
    }
  }

  // Signing in and out

  async startSignIn(provider: string): Promise<void> {
    this.#requireBackend()
    await this.#startedSignIn.start(provider)
  }

  async handleAuthCallback(code: string): Promise<void> {
    await this.#completeSignIn('세션 교환 실패', (client) => client.auth.exchangeCodeForSession(code))
  }

  /** Anybody can make a link with tokens of their own account, to which the user's words would then go. */
  async handleAuthTokens({ accessToken, refreshToken }: { accessToken: string; refreshToken: string }): Promise<void> {
    if (!cloudBackend.acceptsTokensInLinks) throw refused('Ignored sign-in callback: tokens in links are not accepted')
    const tokens = { access_token: accessToken, refresh_token: refreshToken }
    await this.#completeSignIn('세션 설정 실패', (client) => client.auth.setSession(tokens))
  }

  signOut(): Promise<void> {
    return this.#endSession({ unregister: true })
  }

  async #completeSignIn(failure: string, obtain: (client: SupabaseClient) => Promise<SessionAnswer>): Promise<void> {
    this.#requireBackend()
    const client = this.#startedSignIn.take()
    if (this.#account) return this.#refuseSecond(client)
    const { data, error } = await obtain(client)
    const { session } = data
    if (error || !session) {
      await closeAccountClient(client)
      throw refused(`${failure}: ${error?.message ?? 'unknown'}`)
    }
    await this.#alone(async () => {
      if (this.#account) return this.#refuseSecond(client)
      log.info(`Signed in: ${session.user.id}`)
      await this.#enter({ client, session }, 'signin')
    })
  }

  async #refuseSecond(client: SupabaseClient): Promise<never> {
    await closeAccountClient(client)
    throw refused('Ignored sign-in callback: already signed in — sign out first')
  }

  /** The way into an account, of every sign-in and every restored session. */
  async #enter(held: HeldAccount, reason: Reason): Promise<void> {
    const tag = `auth:${reason}`
    const { client, session } = held
    const userId = session.user.id
    this.#epoch++
    this.#cancelRestoreRetry()
    // The token that came with the session is the only one that still works.
    saveSessionRecord({ refreshToken: session.refresh_token, userId })
    try {
      await this.#database.switchTo(userId, tag)
    } catch (thrown) {
      log.error(`[${tag}] DB open failed for ${userId}: ${causeOf(thrown)}`)
      await closeAccountClient(client)
      clearSessionRecord()
      await this.#database.returnToLocal(tag)
      this.emit('sync-error', { error: `Database open failed: ${causeOf(thrown)}` })
      this.emit('auth-changed', { user: null })
      return
    }
    const account: SignedIn = { ...held, sync: this.#createSync({ client, userId }, reason) }
    this.#account = account
    this.#database.offlineUserId = null
    this.#followSession(account)
    this.emit('auth-changed', { user: session.user })
    await this.#database.importLocalRows(tag)
    account.sync.start(tag)
  }

  #createSync(connection: AccountConnection, reason: Reason): AccountSync {
    return new AccountSync(
      connection,
      { isSignIn: reason === 'signin' },
      {
        onProgress: (progress) => this.emit('sync-progress', progress),
        onRunEnded: (result) => this.#onRunEnded(result),
        onRunFailed: (error) => this.emit('sync-error', { error }),
        onDisconnected: () =>
          void this.#endSessionFromOutside(
            'This computer was disconnected from your account on another device. Sign in again to keep syncing.',
          ),
      },
    )
  }

  /** Each refresh token serves once: the next start needs the newest. */
  #followSession(account: SignedIn): void {
    const userId = account.session.user.id
    account.client.auth.onAuthStateChange((event, session) => {
      if (this.#account !== account) return
      if (event === 'SIGNED_OUT') {
        log.warn('Auth session ended outside this app (SIGNED_OUT) — signing out locally')
        void this.#endSessionFromOutside(
          'Your sign-in session has ended (signed out elsewhere or expired). Sign in again to keep syncing.',
        )
      } else if (session?.user.id === userId) {
        saveSessionRecord({ refreshToken: session.refresh_token, userId })
        account.session = session
      }
    })
  }

  async #endSessionFromOutside(error: string): Promise<void> {
    if (this.#signOut) return
    try {
      await this.#endSession({ unregister: false })
      this.emit('sync-error', { error })
    } catch (thrown) {
      log.warn(`Remote sign-out cleanup failed: ${causeOf(thrown)}`)
    }
  }

  #endSession(options: { unregister: boolean }): Promise<void> {
    this.#signOut ??= this.#alone(() => this.#leave(options)).finally(() => {
      this.#signOut = null
    })
    return this.#signOut
  }

  async #leave({ unregister }: { unregister: boolean }): Promise<void> {
    const account = this.#account
    this.#epoch++
    this.#cancelRestoreRetry()
    this.#startedSignIn.drop()
    await stopActiveCapture('signOut')
    // What is written until its database is left waits there for the next sign-in.
    this.#database.offlineUserId = account?.session.user.id ?? this.#database.offlineUserId
    this.#account = null
    clearSessionRecord()
    if (account) {
      const stopped = account.sync.stop()
      if (unregister) await withTimeLimit(unregisterDesktopDevice(account.client), GOODBYE_MS, () => {})
      await closeAccountClient(account.client)
      await stopped
      // Somebody may have begun to speak meanwhile.
      await stopActiveCapture('signOut')
    }
    try {
      closeCurrent()
      log.info(`[signOut] Reverted to local DB: ${openLocal().dbPath}`)
      this.#announceAll()
    } catch (thrown) {
      log.error(`[signOut] Local DB reopen failed: ${causeOf(thrown)}`)
    }
    this.#database.offlineUserId = null
    this.emit('auth-changed', { user: null })
    log.info('Signed out — continuing in local mode')
  }

  // The session of an earlier run

  async #restore(stored: SessionRecord): Promise<void> {
    const epoch = this.#epoch
    let client: SupabaseClient | null = null
    let session: Session | null = null
    let failure: unknown
    try {
      client = await openAccountClient()
      const { data, error } = await client.auth.refreshSession({ refresh_token: stored.refreshToken })
      session = data.session
      failure = error
    } catch (thrown) {
      failure = thrown
    }
    await this.#alone(async () => {
      const isOvertaken = epoch !== this.#epoch
      if (client && session && !isOvertaken) {
        log.info(`Restored session for user: ${session.user.id}`)
        return this.#enter({ client, session }, 'restore')
      }
      if (client) await closeAccountClient(client)
      // Somebody signed in or out meanwhile.
      if (isOvertaken) return
      const message = failure ? causeOf(failure) : 'refreshSession returned no session'
      if (classifySessionRestoreFailure(failure) === 'invalid') await this.#giveUpRestore(message)
      else await this.#postponeRestore(message, stored)
    })
  }

  async #giveUpRestore(message: string): Promise<void> {
    log.error(`세션 복원 실패 — 재로그인 필요: ${message} (토큰 만료 또는 서버 세션 무효화)`)
    this.#cancelRestoreRetry()
    clearSessionRecord()
    await this.#database.returnToLocal('restore-invalid')
    this.emit('sync-error', { error: `Sign-in session expired. Please sign in again. (${message})` })
    this.emit('auth-changed', { user: null })
  }

  async #postponeRestore(message: string, { userId }: SessionRecord): Promise<void> {
    log.warn(`세션 복원 보류(일시 오류) — 토큰 보관, 나중에 다시 시도: ${message}`)
    const isFirst = this.#restoreAttempt === 0
    if (userId) {
      try {
        await this.#database.switchTo(userId, 'offline')
      } catch (thrown) {
        log.warn(`Offline account DB open failed (staying in current DB): ${causeOf(thrown)}`)
      }
    }
    this.#scheduleRestoreRetry()
    if (!isFirst) return
    this.emit('sync-error', {
      error: `Could not reach the sync server. You are still signed in; sync resumes automatically when the connection is back. (${message})`,
    })
    this.emit('auth-changed', { user: null })
  }

  #scheduleRestoreRetry(): void {
    const delay = sessionRestoreRetryDelayMs(this.#restoreAttempt)
    this.#restoreAttempt++
    log.info(`Session restore retry #${this.#restoreAttempt} in ${delay}ms`)
    clearTimeout(this.#restoreTimer)
    this.#restoreTimer = setTimeout(() => {
      const stored = this.#account ? null : loadSessionRecord()
      if (stored) void this.#restore(stored)
    }, delay).unref()
  }

  #cancelRestoreRetry(): void {
    clearTimeout(this.#restoreTimer)
    this.#restoreAttempt = 0
  }

  /** What the windows show is another account's. */
  #announceAll(): void {
    this.emit('data-changed', { entities: [...SYNC_ENTITIES] })
  }

  // Changes and runs

  pushOne(entity: SyncEntity, id: string): void {
    this.#changes.record(entity, id, 'upsert')
  }

  pushDelete(entity: SyncEntity, id: string): void {
    this.#changes.record(entity, id, 'delete')
  }

  async pushAll(): Promise<SyncRunSummary> {
    const { pushed, errors } = await this.#requireSync().run('flush', { releaseParked: true })
    return { pushed, errors }
  }

  async pullAll(): Promise<SyncRunSummary> {
    const { pulled, deleted, errors } = await this.#requireSync().run('pull')
    return { pushed: pulled + deleted, errors }
  }

  #onRunEnded({ pushed, pulled, deleted, errors, changed, isUpToDate }: SyncRunResult): void {
    if (isUpToDate) {
      this.#lastSyncAt = Date.now()
      configSet('cloudSyncLastAt', this.#lastSyncAt)
    }
    if (changed.length > 0) this.emit('data-changed', { entities: changed })
    this.emit('sync-complete', { pushed: pushed + pulled + deleted, errors })
  }

  #requireBackend(): void {
    if (!this.isEnabled()) throw new VyraError(ErrorCode.LLMServerUnreachable, 'Cloud Sync가 설정되지 않았습니다')
  }

  #requireSync(): AccountSync {
    if (!this.#account) throw new VyraError(ErrorCode.LLMServerUnreachable, '로그인이 필요합니다')
    return this.#account.sync
  }

  #alone<Result>(work: () => Promise<Result>): Promise<Result> {
    const running = this.#transitions.then(work)
    this.#transitions = running.catch(() => {})
    return running
  }
}

let service: CloudSyncService | undefined
export function getCloudSyncService(): CloudSyncService {
  service ??= new CloudSyncService()
  return service
}
