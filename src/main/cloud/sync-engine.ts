import { EventEmitter } from 'node:events'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { createQueue } from '../../shared/in-turn.ts'
import { getCurrentUserId } from '../data/database.ts'
import { getSyncState } from '../data/sync-state.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { backfillIfNeeded, isReconciled } from './first-reconcile.ts'
import { outboxCounts, releaseParkedEntries } from './outbox.ts'
import { pullChanges } from './pull.ts'
import { pullTombstonesBeforePush, pushChanges } from './push.ts'
import { sendNextRecording } from './recording-uploads.ts'
import type { SyncRemote } from './remote-port.ts'
import { assertCurrent } from './sync-errors.ts'
import { LAST_PULL_AT, markChanged, type SyncRun } from './sync-run.ts'
import { emptyRunResult, type SyncContext, type SyncEngineStatus, type SyncRunResult } from './sync-types.ts'

export interface SyncProgress {
  current: number
  total: number
  table: string
}

interface SyncEngineOptions {
  remote: SyncRemote
  userId: string
  now?: () => number
}

/**
 * Keeps the open account's database and the server in step. Runs come one after another: each judges from
 * the outbox what is still to be sent, and that must not shift under it. An engine belongs to the database
 * that was open when it was made, and writes to no other.
 */
export class SyncEngine extends EventEmitter<{ progress: [SyncProgress]; arrival: [SyncEntity] }> {
  readonly #options: Required<SyncEngineOptions>
  readonly #databaseOwner = getCurrentUserId()
  readonly #inTurn = createQueue()
  readonly #marks: SyncContext['marks'] = new Map()
  #recordings: Promise<void> | undefined
  #isDisposed = false

  constructor({ remote, ...options }: SyncEngineOptions) {
    super()
    this.#options = { now: Date.now, ...options, remote: this.#whileCurrent(remote) }
  }

  runFullSync(): Promise<SyncRunResult> {
    return this.#enqueue(async (run) => {
      await pushAll(run)
      await pullChanges(run)
    })
  }

  flush({ releaseParked = false } = {}): Promise<SyncRunResult> {
    return this.#enqueue(async (run) => {
      if (releaseParked) releaseParkedEntries()
      await (isReconciled() ? pushChanges(run) : pushAll(run))
    })
  }

  pull(): Promise<SyncRunResult> {
    return this.#enqueue(pullChanges)
  }

  /**
   * Sends the recordings that are due, one by one and beside the runs: a long one on a slow line must not keep new
   * rows waiting. Whoever asks hears of each.
   */
  sendRecordings(onSent: (result: SyncRunResult) => void = () => {}): Promise<void> {
    this.#recordings ??= this.#sendEach(onSent).finally(() => {
      this.#recordings = undefined
    })
    return this.#recordings
  }

  /** A run that is under way stops at its next step. */
  dispose(): void {
    this.#isDisposed = true
    this.removeAllListeners()
  }

  isCurrent(): boolean {
    return !this.#isDisposed && getCurrentUserId() === this.#databaseOwner
  }

  /** Answers whether the runs asked for so far ended in time. */
  whenIdle(timeoutMs: number): Promise<boolean> {
    return withTimeLimit(
      Promise.allSettled([this.#inTurn(() => {}), this.#recordings]).then(() => true),
      timeoutMs,
      () => false,
    )
  }

  getStatus(): SyncEngineStatus {
    const lastPullAt = getSyncState(LAST_PULL_AT)
    return { ...outboxCounts(), lastPullAt: lastPullAt === null ? null : Number(lastPullAt) }
  }

  #enqueue(work: (run: SyncRun) => Promise<void>): Promise<SyncRunResult> {
    return this.#inTurn(async () => {
      const run = this.#begin()
      run.checkpoint()
      await work(run)
      return run.result
    })
  }

  async #sendEach(onSent: (result: SyncRunResult) => void): Promise<void> {
    for (let isMoreLikely = true; isMoreLikely; ) {
      const run = this.#begin()
      run.checkpoint()
      isMoreLikely = await sendNextRecording(run)
      if (run.result.pushed > 0) onSent(run.result)
    }
  }

  /** What is about to be sent was read from the open database, and that may be another account's by now. */
  #whileCurrent(remote: SyncRemote): SyncRemote {
    return new Proxy(remote, {
      get: (target, name) => {
        assertCurrent(this)
        return target[name as keyof SyncRemote]
      },
    })
  }

  #begin(): SyncRun {
    const { remote, userId, now } = this.#options
    const result = emptyRunResult()
    const context: SyncContext = {
      remote,
      userId,
      marks: this.#marks,
      isCurrent: () => this.isCurrent(),
      reportNews: (entity) => markChanged({ result }, entity),
    }
    return {
      context,
      now,
      result,
      checkpoint: () => assertCurrent(context),
      reportProgress: (table, rows) => this.emit('progress', { current: rows, total: rows, table }),
      reportArrival: (entity) => this.emit('arrival', entity),
    }
  }
}

/** Sends what waits, with what an account's first sync finds missing on the server. */
async function pushAll(run: SyncRun): Promise<void> {
  const deletionsRead = await pullTombstonesBeforePush(run)
  if (deletionsRead) await backfillIfNeeded(run)
  await pushChanges(run, deletionsRead)
}
