import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import type { SyncedRows } from './adapters/synced-rows.ts'
import type { RemoteFilter, RemoteRow, SyncRemote } from './remote-port.ts'
import type { SyncRemoteError } from './sync-errors.ts'

/** What one run hands to whoever talks to the server for it. */
export interface SyncContext {
  remote: SyncRemote
  userId: string
  /** How far each table is read. */
  marks: Map<string, ReadingMark>
  /** Whether the run may still write locally: asked again after every wait. */
  isCurrent(): boolean
  /** Rows of this kind have changed here although they were only to be sent. */
  reportNews(entity: SyncEntity): void
}

interface ReadingMark {
  /** When it was reached, in the time that this computer runs: its clock may be wrong. */
  since: number
  /** Whether a reading begun so much later found nothing new that no row can be committed before it any more. */
  isFinal: boolean
}

export interface PushOutcome {
  id: string
  /** Null once the change is on the server, or has nothing to send. */
  error: SyncRemoteError | null
}

export interface SyncRunResult {
  pushed: number
  pulled: number
  /** Local rows that went because another device deleted them. */
  deleted: number
  errors: string[]
  /** The kinds whose local rows changed. */
  changed: SyncEntity[]
  /** Whether everything that other devices changed could be read. */
  isUpToDate: boolean
  /** Whether the server could not be reached for it. */
  isOffline: boolean
}

export interface SyncEngineStatus {
  pending: number
  parked: number
  lastPullAt: number | null
}

export interface LocalVersion {
  id: string
  updatedAt: number
}

/** Translates one kind between its local rows and the remote table of the same name. */
export interface TableAdapter {
  entity: SyncEntity
  /** Which of the account's rows belong to it. */
  filters?: readonly RemoteFilter[]
  rows: SyncedRows
  listLocalVersions(): LocalVersion[]
  hasLocal(id: string): boolean
  /** Whether the row is still being made here, so that no other device can delete it. */
  isInProgress?(id: string): boolean
  /** One outcome for each id. What the server refuses is an outcome and never thrown. */
  push(context: SyncContext, ids: readonly string[]): Promise<PushOutcome[]>
  pushDeletes(context: SyncContext, ids: readonly string[]): Promise<PushOutcome[]>
  /** False for a row that this device can't use, "deferred" for one whose parent or parts are still missing. */
  applyRemote(row: RemoteRow, context: SyncContext): ApplyAnswer | Promise<ApplyAnswer>
  deleteLocal(id: string): boolean
}

export type ApplyAnswer = boolean | 'deferred'

export function emptyRunResult(): SyncRunResult {
  return { pushed: 0, pulled: 0, deleted: 0, errors: [], changed: [], isUpToDate: false, isOffline: false }
}
