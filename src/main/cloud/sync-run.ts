import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import type { SyncContext, SyncRunResult } from './sync-types.ts'

/** Key of the time at which the last pull without any error ended. */
export const LAST_PULL_AT = 'lastPullAt'

/** One run of the engine, as its steps see it. */
export interface SyncRun {
  context: SyncContext
  result: SyncRunResult
  now(): number
  /** After every wait and before the local writes that follow it: ends a run whose database was left. */
  checkpoint(): void
  reportProgress(entity: SyncEntity, rowsSeen: number): void
  /** Some rows of a long reading can be shown already. */
  reportArrival(entity: SyncEntity): void
}

export function markChanged({ result }: Pick<SyncRun, 'result'>, entity: SyncEntity): void {
  if (!result.changed.includes(entity)) result.changed.push(entity)
}
