import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import type { RemoteRow } from '../remote-port.ts'
import { passAbort, type SyncRemoteError, toSyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, SyncContext } from '../sync-types.ts'
import { readRows, type TableWithId } from './local-rows.ts'
import { isUuid } from './values.ts'

const BATCH_SIZE = 100
/** The parent of one row is still to come, which says nothing about the others. */
export const MISSING_PARENT = '23503'

export interface Payload {
  id: string
  row: RemoteRow
}

/** Answers what to report for a row that the server refuses, null when that is settled. */
export type OnRowConflict = (id: string, error: SyncRemoteError) => Promise<SyncRemoteError | null>

/** Sends the local rows as the server keeps them. */
export async function pushRows<Table extends TableWithId>(
  context: SyncContext,
  entity: SyncEntity,
  { table, ids }: { table: Table; ids: readonly string[] },
  toRemote: (row: Table['$inferSelect'], userId: string) => RemoteRow,
  onRowConflict?: OnRowConflict,
): Promise<PushOutcome[]> {
  const payloads = readRows(table, ids).map((row) => ({ id: String(row.id), row: toRemote(row, context.userId) }))
  return [...(await upsertIsolated(context, entity, payloads, onRowConflict)), ...missingAsDone(ids, payloads)]
}

/** In batches; a row that the server refuses is found by sending its batch one by one, and costs no other row. */
export async function upsertIsolated(
  { remote }: SyncContext,
  table: SyncEntity,
  payloads: readonly Payload[],
  onRowConflict: OnRowConflict = async (_id, error) => error,
): Promise<PushOutcome[]> {
  const send = (batch: readonly Payload[]) =>
    outcomeOf(() =>
      remote.upsert(
        table,
        batch.map(({ row }) => row),
      ),
    )
  const settle = async (id: string, error: SyncRemoteError | null) => ({
    id,
    error: error && !error.retryable ? await onRowConflict(id, error) : error,
  })
  const outcomes: PushOutcome[] = []
  for (let start = 0; start < payloads.length; start += BATCH_SIZE) {
    const batch = payloads.slice(start, start + BATCH_SIZE)
    const error = await send(batch)
    const concernsAll = !error || (error.retryable && error.code !== MISSING_PARENT)
    for (const payload of batch) {
      const own = concernsAll || batch.length === 1 ? error : await send([payload])
      outcomes.push(await settle(payload.id, own))
    }
  }
  return outcomes
}

export async function deleteRemote(
  { remote, userId }: SyncContext,
  table: SyncEntity,
  ids: readonly string[],
): Promise<PushOutcome[]> {
  const error = await outcomeOf(() => remote.deleteByIds(table, userId, ids.filter(isUuid)))
  return ids.map((id) => ({ id, error: isUuid(id) ? error : null }))
}

/** A row that is gone locally has nothing left to send. */
export function missingAsDone(ids: readonly string[], payloads: readonly { id: string }[]): PushOutcome[] {
  const found = new Set(payloads.map(({ id }) => id))
  return ids.filter((id) => !found.has(id)).map((id) => ({ id, error: null }))
}

export async function outcomeOf(request: () => Promise<unknown>): Promise<SyncRemoteError | null> {
  try {
    await request()
    return null
  } catch (thrown) {
    passAbort(thrown)
    return toSyncRemoteError(thrown)
  }
}
