import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import { whatWaits } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent, passAbort, type SyncRemoteError, toSyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, SyncContext } from '../sync-types.ts'
import { type LocalRow, type SyncedRows, toRemote } from './synced-rows.ts'
import { isUuid } from './values.ts'

/** Each changed row is a request of its own. */
const CHANGES_AT_ONCE = 8
/** The parent of one row is still to come, which says nothing about the others. */
export const MISSING_PARENT = '23503'

type Outcome = SyncRemoteError | null

interface SendingOptions<Row> {
  /** What goes with each row, also with one that is otherwise unchanged. */
  also?(row: Row): RemoteRow
  /** What else has to be there before the row counts as sent. */
  follow?(row: Row, columns: readonly string[]): Promise<unknown>
}

interface Sending<Row extends LocalRow> extends SendingOptions<Row> {
  context: SyncContext
  rows: SyncedRows<Row>
}

/** Sends what was changed here of each row, and rows that the server lacks as a whole. */
export async function sendRows<Row extends LocalRow>(
  context: SyncContext,
  rows: SyncedRows<Row>,
  ids: readonly string[],
  options: SendingOptions<Row> = {},
): Promise<PushOutcome[]> {
  const sending: Sending<Row> = { context, rows, ...options }
  const outcomes = new Map<string, Outcome>()
  const isOffline = () => [...outcomes.values()].some((outcome) => outcome?.code === 'network')
  const lacking: string[] = []
  for (let start = 0; start < ids.length && !isOffline(); start += CHANGES_AT_ONCE) {
    const together = ids.slice(start, start + CHANGES_AT_ONCE)
    const answers = await Promise.all(together.map((id) => sendChanges(sending, id)))
    for (const [index, id] of together.entries()) {
      const answer = answers[index]
      if (answer === undefined) lacking.push(id)
      else outcomes.set(id, answer)
    }
  }
  if (!isOffline()) for (const [id, outcome] of await addRows(sending, lacking)) outcomes.set(id, outcome)
  return [...outcomes].map(([id, error]) => ({ id, error }))
}

/** Answers nothing where the server may lack the row. */
async function sendChanges<Row extends LocalRow>(
  { context, rows, also, follow }: Sending<Row>,
  id: string,
): Promise<Outcome | undefined> {
  const [row] = rows.read([id])
  // Gone here as well.
  if (!row) return null
  const isWaiting = whatWaits(rows.entity, id)
  const changed = rows.fields.filter(([field, { sent }]) => !sent && isWaiting(field))
  const patch = { ...toRemote(row, changed), ...also?.(row) }
  const columns = Object.keys(patch)
  if (columns.length === 0) return undefined
  let isThere = false
  const error = await outcomeOf(async () => {
    isThere = (await context.remote.updateMatching(rows.entity, context.userId, { id }, patch)) > 0
    if (isThere) await follow?.(row, columns)
  })
  assertCurrent(context)
  return error ?? (isThere ? null : undefined)
}

/**
 * Leaves rows alone that are there already: they came with an earlier try, whose answer was lost, and other devices
 * may have changed them since.
 */
async function addRows<Row extends LocalRow>(
  sending: Sending<Row>,
  ids: readonly string[],
): Promise<Map<string, Outcome>> {
  const { context, rows, also, follow } = sending
  const fields = rows.fields.filter(([, { sent }]) => sent !== 'never')
  const columns = fields.map(([, { name }]) => name)
  const batch = rows.read(ids)
  const error = await outcomeOf(async () => {
    const values = batch.map((row) => ({
      ...toRemote(row, fields),
      ...also?.(row),
      id: row.id,
      user_id: context.userId,
    }))
    if (values.length > 0) await context.remote.insertMissing(rows.entity, values)
  })
  assertCurrent(context)
  const outcomes = new Map<string, Outcome>(ids.map((id) => [id, error]))
  if (error) {
    const concernsAll = batch.length === 1 || (error.retryable && error.code !== MISSING_PARENT)
    for (const { id } of concernsAll ? [] : batch) outcomes.set(id, (await addRows(sending, [id])).get(id) ?? null)
    return outcomes
  }
  let failure: Outcome = null
  for (const row of batch) {
    if (failure?.code !== 'network') failure = await outcomeOf(async () => follow?.(row, columns))
    outcomes.set(row.id, failure)
  }
  assertCurrent(context)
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

export async function outcomeOf(request: () => Promise<unknown>): Promise<Outcome> {
  try {
    await request()
    return null
  } catch (thrown) {
    passAbort(thrown)
    return toSyncRemoteError(thrown)
  }
}
