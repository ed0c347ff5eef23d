import { EventEmitter } from 'node:events'
import type { SupabaseClient } from '@supabase/supabase-js'
import {
  type CloudSyncState,
  type CloudUser,
  SYNC_ENTITIES,
  type SyncEntity,
  type SyncFailure,
  type SyncRunSummary,
} from '../../shared/cloud/cloud-account.ts'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { closeCurrent, openLocal } from '../data/database.ts'
import { configGet, configSet, onConfigChanged } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { type AccountConnection, type HeldAccount, openAccountClient } from './account-client.ts'
import { AccountSession } from './account-session.ts'
import { AccountSync } from './account-sync.ts'
import { BackendAccess } from './backend-access.ts'
import { cloudBackend, isCloudConfigured } from './backend-config.ts'
import { ChangeRecorder } from './change-recorder.ts'
import { DatabaseSwitch } from './database-switch.ts'
import { unregisterDesktopDevice } from './device-registration.ts'
import { stopActiveCapture, untilMeetingIsSaved } from './running-captures.ts'
import { SessionRestore } from './session-restore.ts'
import { clearSessionRecord, loadSessionRecord, saveSessionRecord } from './session-token-store.ts'
import { endSession, GOODBYE_MS, requestTokens, type SessionTokens } from './sign-in-service.ts'
import { refused, StartedSignIn } from './started-sign-in.ts'
import type { SyncProgress } from './sync-engine.ts'
import { SyncRemoteError } from './sync-errors.ts'
import type { SyncRunResult } from './sync-types.ts'

const log = getLogger('CloudSyncService')

interface CloudSyncEvents {
  'auth-changed': [event: { user: CloudUser | null }]
  'sync-progress': [progress: SyncProgress]
  'sync-complete': [summary: SyncRunSummary]
  'sync-error': [event: SyncFailure]
  'data-changed': [event: { entities: SyncEntity[] }]
}

type Trouble = CloudSyncState['trouble']

interface SignedIn extends HeldAccount {
  sync: AccountSync
}

interface Ending {
  /** Whether the account's other devices see this one go. */
  unregister: boolean
  trouble?: Trouble
}

type Cause = 'signin' | 'restore'
interface TokenAnswer {
  data: { session: SessionTokens | null }
  error: Error | null
}

/**
 * The one owner of the user's account: whether somebody is signed in, and whose database is open. Every change
 * of that runs alone, one after the other.
 */
export class CloudSyncService extends EventEmitter<CloudSyncEvents> {
  #isInitialized = false
  #account: SignedIn | null = null
  readonly #database = new DatabaseSwitch(() => this.#announceAll())
  readonly #startedSignIn = new StartedSignIn(() => this.#tell('Sign-in not finished in time', 'unfinished'))
  readonly backend = new BackendAccess(() => this.#account)
  readonly #changes = new ChangeRecorder({
    accountId: () => this.#account?.session.tokens.user.id ?? this.#database.offlineUserId,
    onRecorded: () => this.#account?.sync.scheduleFlush(),
  })
  readonly #restore = new SessionRestore((work) => this.#alone(work), {
    onRestored: (tokens) => this.#enter(tokens, 'restore'),
    onOver: () => this.#forgetSession(),
    onPostponed: ({ userId }, isFirst) => this.#workOffline(userId, isFirst),
  })
  #signOut: Promise<void> | null = null
  readonly #alone = createQueue()
  #lastSyncAt: number | null = null
  #trouble: Trouble = null

  async init(): Promise<void> {
    if (this.#isInitialized) return
    this.#isInitialized = true
    this.#lastSyncAt = configGet('cloudSyncLastAt')
    onConfigChanged((change) => this.#changes.recordSetting(change))
    const stored = loadSessionRecord()
    if (stored && isCloudConfigured()) await this.#restore.start(stored)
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
      trouble: this.#trouble,
      userEmail: this.#account?.session.tokens.user.email ?? null,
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

  /** The browser came back without a sign-in. */
  handleAuthRefusal(): void {
    if (this.#startedSignIn.drop()) this.#tell('Sign-in refused in the browser', 'unfinished')
  }

  async handleAuthCallback(code: string): Promise<void> {
    await this.#completeSignIn('세션 교환 실패', (client) => client.auth.exchangeCodeForSession(code))
  }

  /** Anybody can make a link with tokens of their own account, to which the user's words would then go. */
  async handleAuthTokens({ refreshToken }: { accessToken: string; refreshToken: string }): Promise<void> {
    if (!cloudBackend.acceptsTokensInLinks) throw refused('Ignored sign-in callback: tokens in links are not accepted')
    await this.#completeSignIn('세션 설정 실패', async () => ({
      data: { session: await requestTokens(refreshToken) },
      error: null,
    }))
  }

  signOut(): Promise<void> {
    return this.#endSession({ unregister: true })
  }

  async #completeSignIn(failure: string, obtain: (client: SupabaseClient) => Promise<TokenAnswer>): Promise<void> {
    this.#requireBackend()
    const client = this.#startedSignIn.take()
    const refuseSecond = () => {
      throw refused('Ignored sign-in callback: already signed in — sign out first')
    }
    if (this.#account) refuseSecond()
    const { data, error } = await obtain(client).catch((thrown) => ({
      data: { session: null },
      error: thrown as Error,
    }))
    const { session: tokens } = data
    if (!tokens) {
      this.#tell(`${failure}: ${error?.message ?? 'unknown'}`, 'signIn')
      throw refused(`${failure}: ${error?.message ?? 'unknown'}`)
    }
    await this.#alone(async () => {
      if (this.#account) {
        await endSession(tokens.access_token).catch(() => {})
        refuseSecond()
      }
      log.info(`Signed in: ${tokens.user.id}`)
      await this.#enter(tokens, 'signin')
    })
  }

  /** The way into an account, of every sign-in and every restored session. */
  async #enter(tokens: SessionTokens, cause: Cause): Promise<void> {
    const tag = `auth:${cause}`
    const { user } = tokens
    this.#restore.cancel()
    // The token that came with the session is the only one that still works.
    saveSessionRecord({ refreshToken: tokens.refresh_token, userId: user.id })
    const session = new AccountSession(tokens, {
      onRenewed: (renewed) => saveSessionRecord({ refreshToken: renewed.refresh_token, userId: user.id }),
      onOver: () => {
        log.warn('Auth session ended outside this app (SIGNED_OUT) — signing out locally')
        void this.#endSessionFromOutside('expired')
      },
    })
    try {
      await this.#database.switchTo(user.id, tag)
    } catch (thrown) {
      log.error(`[${tag}] DB open failed for ${user.id}: ${causeOf(thrown)}`)
      await session.close()
      clearSessionRecord()
      await this.#database.returnToLocal(tag)
      this.#trouble = 'database'
      this.#tell(`Database open failed: ${causeOf(thrown)}`, 'database')
      this.emit('auth-changed', { user: null })
      return
    }
    const client = await openAccountClient(session)
    const account = { client, session, sync: this.#createSync({ client, userId: user.id }, cause) }
    this.#account = account
    this.#trouble = null
    this.#database.offlineUserId = null
    this.emit('auth-changed', { user })
    // Years of rows take minutes, for which nobody waits who signs out again or starts the program.
    void this.#database.importLocalRows(tag).then(() => {
      if (this.#account === account) account.sync.start(tag)
    })
  }

  #createSync(connection: AccountConnection, cause: Cause): AccountSync {
    return new AccountSync(
      connection,
      { isSignIn: cause === 'signin' },
      {
        onProgress: (progress) => this.emit('sync-progress', progress),
        onArrival: (entity) => this.emit('data-changed', { entities: [entity] }),
        onRunEnded: (result) => this.#onRunEnded(result),
        onRunFailed: (thrown) =>
          this.emit('sync-error', { error: causeOf(thrown), reason: { key: whyRunFailed(thrown) } }),
        onDisconnected: () => void this.#endSessionFromOutside('disconnected'),
      },
    )
  }

  async #endSessionFromOutside(reason: 'expired' | 'disconnected'): Promise<void> {
    const account = this.#account
    if (reason === 'expired') await untilMeetingIsSaved()
    if (this.#signOut || this.#account !== account) return
    try {
      await this.#endSession({ unregister: false, trouble: reason })
      this.#tell(`The session was ended from outside: ${reason}`, reason)
    } catch (thrown) {
      log.warn(`Remote sign-out cleanup failed: ${causeOf(thrown)}`)
    }
  }

  #endSession(options: Ending): Promise<void> {
    this.#signOut ??= this.#alone(() => this.#leave(options)).finally(() => {
      this.#signOut = null
    })
    return this.#signOut
  }

  async #leave({ unregister, trouble = null }: Ending): Promise<void> {
    const account = this.#account
    this.#trouble = trouble
    this.#restore.cancel()
    this.#startedSignIn.drop()
    await stopActiveCapture('signOut')
    // What is written until its database is left waits there for the next sign-in.
    this.#database.offlineUserId = account?.session.tokens.user.id ?? this.#database.offlineUserId
    this.#account = null
    clearSessionRecord()
    if (account) {
      const stopped = account.sync.stop()
      if (unregister) await withTimeLimit(unregisterDesktopDevice(account.client), GOODBYE_MS, () => {})
      await withTimeLimit(account.session.close(), GOODBYE_MS, () => {})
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

  async #forgetSession(): Promise<void> {
    clearSessionRecord()
    await this.#database.returnToLocal('restore-invalid')
    this.#trouble = 'expired'
    this.#tell('Sign-in session expired', 'expired')
    this.emit('auth-changed', { user: null })
  }

  async #workOffline(userId: string | null, isFirst: boolean): Promise<void> {
    if (userId) {
      try {
        await this.#database.switchTo(userId, 'offline')
      } catch (thrown) {
        log.warn(`Offline account DB open failed (staying in current DB): ${causeOf(thrown)}`)
      }
    }
    if (!isFirst) return
    this.#trouble = 'offline'
    this.#tell('Could not reach the sync server', 'offline')
    this.emit('auth-changed', { user: null })
  }

  #tell(error: string, reason: NonNullable<Trouble> | 'signIn' | 'unfinished'): void {
    this.emit('sync-error', { error, reason: { key: `cloudSync.error.${reason}` } })
  }

  /** What the windows show is another account's. */
  #announceAll(): void {
    this.emit('data-changed', { entities: [...SYNC_ENTITIES] })
  }

  // Changes and runs

  pushOne(entity: SyncEntity, id: string, changed?: readonly string[]): void {
    this.#changes.record(entity, id, 'upsert', changed)
  }

  pushDelete(entity: SyncEntity, id: string): void {
    this.#changes.record(entity, id, 'delete')
  }

  async pushAll(): Promise<SyncRunSummary> {
    const { pushed, errors } = await this.#runForUser('flush', { releaseParked: true })
    return { pushed, errors }
  }

  async pullAll(): Promise<SyncRunSummary> {
    const { pulled, deleted, errors, isOffline } = await this.#runForUser('pull')
    if (isOffline) throw new VyraError(ErrorCode.LLMProcessingFailed, errors.join()).because('error.offline')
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
    if (this.isEnabled()) return
    throw new VyraError(ErrorCode.LLMServerUnreachable, 'Cloud Sync가 설정되지 않았습니다').because(
      'cloudSync.notConfigured',
    )
  }

  async #runForUser(...run: Parameters<AccountSync['run']>): Promise<SyncRunResult> {
    if (!this.#account) {
      throw new VyraError(ErrorCode.LLMServerUnreachable, '로그인이 필요합니다').because('cloudSync.error.signedOut')
    }
    try {
      return await this.#account.sync.run(...run)
    } catch (thrown) {
      throw new VyraError(ErrorCode.LLMProcessingFailed, causeOf(thrown)).because(whyRunFailed(thrown))
    }
  }
}

function whyRunFailed(thrown: unknown): TextKey {
  return thrown instanceof SyncRemoteError && thrown.code === 'network' ? 'error.offline' : 'cloudSync.error.run'
}

let service: CloudSyncService | undefined
export function getCloudSyncService(): CloudSyncService {
  service ??= new CloudSyncService()
  return service
}
