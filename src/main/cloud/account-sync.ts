/*
 * Keeps one account in step by joining the sync engine, the scheduler and the realtime feed.
 * Timers, notices from the server and outside callers all end in `run`, which waits until `start`
 * has opened the gate, lets the engine work and tells the listener how it ended. Device check-ins
 * and looks for a revoked device take turns in a queue of their own, apart from the runs. `stop`
 * ends it all, and from then on no end or failure of a run reaches the listener.
 */
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { causeOf } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import { deleteSyncState, getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import type { AccountConnection } from './account-client.ts'
import { checkInDesktopDevice, isDeviceRevoked } from './device-registration.ts'
import { RealtimeFeed } from './realtime-feed.ts'
import { SyncEngine, type SyncProgress } from './sync-engine.ts'
import { SyncAbortedError } from './sync-errors.ts'
import { createSupabaseSyncRemote } from './sync-remote.ts'
import { SyncScheduler } from './sync-scheduler.ts'
import type { SyncEngineStatus, SyncRunResult } from './sync-types.ts'

const log = getLogger('CloudSyncService')

const DEBOUNCE_MS = 1500
/**
 * Five minutes. Each beat rejoins the feed if need be, checks the device in and starts a full run.
 */
const HEARTBEAT_MS = 300_000
/** The longest wait for a run to stop. It writes nothing more in any case. */
const ENGINE_STOP_TIMEOUT_MS = 5000
/** This computer's row in the account's list of devices. */
const DEVICE_STATE_KEY = 'device:id'

type RunKind = 'full' | 'flush' | 'pull'

interface Listener {
  onProgress(progress: SyncProgress): void
  onArrival(entity: SyncEntity): void
  /**
   * Also called for a run that ended with errors in its result, and again for recordings sent
   * after it.
   */
  onRunEnded(result: SyncRunResult): void
  /**
   * Not called for a run that was aborted or that failed after `stop`.
   */
  onRunFailed(thrown: unknown): void
  /** Another device took this one out of the account. */
  onDisconnected(): void
}

/** Keeps the signed-in account in step, from the moment its database is open until it is left. */
export class AccountSync {
  readonly #account: AccountConnection
  readonly #listener: Listener
  readonly #engine: SyncEngine
  readonly #scheduler: SyncScheduler
  readonly #feed: RealtimeFeed
  /**
   * A number and not a flag, because runs may be asked for while others are under way, and the
   * first to end must not make the rest look finished.
   */
  #runs = 0
  #isStopped = false
  #hasBegun = false
  /** Until rows from before the sign-in are all there, a run would take the missing ones for deleted or sent. */
  readonly #beginning = Promise.withResolvers<void>()
  /** Until the first check-in after a sign-in has worked, a missing device row means nothing. */
  #isNewHere: boolean
  readonly #inTurn = createQueue()

  constructor(account: AccountConnection, { isSignIn }: { isSignIn: boolean }, listener: Listener) {
    this.#account = account
    this.#listener = listener
    this.#isNewHere = isSignIn
    this.#engine = new SyncEngine({ remote: createSupabaseSyncRemote(account.client), userId: account.userId })
    this.#engine.on('progress', (progress) => listener.onProgress(progress))
    this.#engine.on('arrival', (entity) => listener.onArrival(entity))
    // `run` has logged the failure and told the listener before it throws again, so the callers in
    // here have nothing left to do. Without this the rejection would go unhandled.
    const ignoreFailure = () => {}
    const catchUp = () => {
      this.#checkIn()
      this.run('full').catch(ignoreFailure)
    }
    // The callbacks name `#feed`, which is set only further down. That works because they read it
    // when called, and the heartbeat does not begin before `start`.
    this.#scheduler = new SyncScheduler({
      flushDelayMs: DEBOUNCE_MS,
      pullDelayMs: DEBOUNCE_MS,
      heartbeatMs: HEARTBEAT_MS,
      run: (kind) => this.run(kind).catch(ignoreFailure),
      onHeartbeat: () => {
        void this.#feed.ensureJoined()
        catchUp()
      },
    })
    this.#feed = new RealtimeFeed(account, {
      // The notice itself is not applied. It only asks for a pull, which fetches the rows.
      onChange: () => this.#scheduler.schedulePull(),
      onDevicesChange: () => this.#lookForDisconnection(),
      onReturn: catchUp,
    })
  }

  get isSyncing(): boolean {
    // Before `start` the account counts as syncing even with no run, so nobody takes a state that
    // is still incomplete for a finished one.
    return !this.#hasBegun || this.#runs > 0
  }

  getStatus(): SyncEngineStatus {
    return this.#engine.getStatus()
  }

  start(reason: string): void {
    this.#hasBegun = true
    this.#beginning.resolve()
    // The stored id may stem from an earlier sign-in. It has to go before the feed starts, or a
    // notice about devices could find the old row revoked and disconnect the new sign-in.
    if (this.#isNewHere) deleteSyncState(DEVICE_STATE_KEY)
    void this.#feed.start()
    this.#checkIn()
    this.#scheduler.startHeartbeat()
    this.run('full').then(
      ({ pushed, pulled, deleted, errors }) =>
        log.info(
          `[${reason}] Initial sync done: pushed=${pushed} pulled=${pulled} deleted=${deleted} errors=${errors.length}`,
        ),
      (thrown) => log.warn(`[${reason}] Initial sync failed: ${causeOf(thrown)}`),
    )
  }

  scheduleFlush(): void {
    this.#scheduler.scheduleFlush()
  }

  async run(kind: RunKind, options?: { releaseParked: boolean }): Promise<SyncRunResult> {
    let result: SyncRunResult
    // Counted before the wait for `start`, so a run that is still held back counts too.
    this.#runs++
    try {
      result = await this.#startRun(kind, options)
    } catch (thrown) {
      this.#runs--
      // Stopping makes runs fail, which is no news to the listener. The caller still gets the
      // error in either case.
      if (thrown instanceof SyncAbortedError || this.#isStopped) log.info(`Sync ${kind} stopped: ${causeOf(thrown)}`)
      else {
        log.error(`Sync ${kind} failed: ${causeOf(thrown)}`)
        this.#listener.onRunFailed(thrown)
      }
      throw thrown
    }
    // Whoever hears of the end asks for the state at once.
    this.#runs--
    if (this.#isStopped) return result
    this.#listener.onRunEnded(result)
    // Recordings follow a full run or a flush, but not a pull. Nobody waits for them here: `run`
    // returns while they are still going out.
    if (kind !== 'pull') this.#sendRecordings()
    if (result.errors.length > 0) {
      const first = result.errors.slice(0, 3).join(' | ')
      log.warn(`Sync ${kind} finished with ${result.errors.length} error(s): ${first}`)
    }
    return result
  }

  /** Resolves once nothing of it runs any more, or after the longest wait. */
  async stop(): Promise<void> {
    // Set before the engine is disposed of, so that runs broken off by this are logged as stopped
    // and not reported as failed.
    this.#isStopped = true
    this.#scheduler.stop()
    this.#engine.dispose()
    // Releases runs that wait for a `start` that may never come. Otherwise their callers would
    // wait for ever.
    this.#beginning.resolve()
    const leaving = this.#feed.stop().catch((thrown) => log.warn(`Realtime 채널 종료 실패: ${causeOf(thrown)}`))
    // Both waits run side by side, so leaving takes about 5 seconds at worst and not 10.
    const [, isIdle] = await Promise.all([
      withTimeLimit(leaving, ENGINE_STOP_TIMEOUT_MS, () => undefined),
      this.#engine.whenIdle(ENGINE_STOP_TIMEOUT_MS),
    ])
    if (!isIdle) log.warn('Sync engine did not stop in time — continuing (writes are blocked by user DB guard)')
  }

  async #startRun(kind: RunKind, options?: { releaseParked: boolean }): Promise<SyncRunResult> {
    await this.#beginning.promise
    if (kind === 'full') return this.#engine.runFullSync()
    return kind === 'flush' ? this.#engine.flush(options) : this.#engine.pull()
  }

  #sendRecordings(): void {
    this.#engine
      .sendRecordings((result) => this.#isStopped || this.#listener.onRunEnded(result))
      .catch((thrown) => log.info(`Recordings stopped: ${causeOf(thrown)}`))
  }

  #checkIn(): void {
    this.#oneByOne('check-in', async () => {
      // Read when the turn comes and not when the check-in was asked for. Of two queued after a
      // sign-in, the second already sees what the first has changed.
      const knownDeviceId = this.#isNewHere ? null : getSyncState(DEVICE_STATE_KEY)
      const isSignIn = this.#isNewHere
      const state = await checkInDesktopDevice({ ...this.#account, isSignIn, knownDeviceId })
      // The account may have been left during the request. Its answer must then neither be stored
      // nor disconnect anyone.
      if (!this.#engine.isCurrent()) return
      // Not reached when the check-in throws, so the next one is again made as a sign-in.
      this.#isNewHere = false
      if (state.status === 'active') setSyncState(DEVICE_STATE_KEY, state.deviceId)
      if (state.status === 'revoked') this.#listener.onDisconnected()
    })
  }

  #lookForDisconnection(): void {
    this.#oneByOne('look', async () => {
      const deviceId = getSyncState(DEVICE_STATE_KEY)
      if (!deviceId) return
      const { client, userId } = this.#account
      const isRevoked = await isDeviceRevoked(client, userId, deviceId)
      if (isRevoked && this.#engine.isCurrent()) this.#listener.onDisconnected()
    })
  }

  #oneByOne(name: string, work: () => Promise<void>): void {
    void this.#inTurn(async () => {
      // Work may have waited in the queue until after the account was left. A failure is only
      // logged, since later check-ins come with the heartbeat.
      if (!this.#engine.isCurrent()) return
      try {
        await work()
      } catch (thrown) {
        log.warn(`Device ${name} failed: ${causeOf(thrown)}`)
      }
    })
  }
}
