import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import { getDatabase } from '../../data/database.ts'
import { type Agreement, agree, doubtExistence, marksInDoubt, readAgreements } from '../agreements.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent, passAbort, SyncRemoteError, toSyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, SyncContext } from '../sync-types.ts'
import { changedFields, type LocalRow, marksOf, meetFields, type SyncedRows, toRemote } from './synced-rows.ts'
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
  follow?(row: Row, sent: 'all' | readonly string[]): Promise<unknown>
  /** Answers what to report for a row that the server refuses, null when that is settled. */
  onRefusal?(id: string, error: SyncRemoteError, sendAgain: () => Promise<Outcome>): Promise<Outcome>
}

/** Sends new rows as a whole, and of those that the server has only what was changed here. */
export async function sendRows<Row extends LocalRow>(
  context: SyncContext,
  rows: SyncedRows<Row>,
  ids: readonly string[],
  options: SendingOptions<Row> = {},
): Promise<PushOutcome[]> {
  meetFields(rows)
  const local = rows.read(ids)
  const agreements = readAgreements(rows.entity, ids)
  const [known, added] = [local.filter(isThere), local.filter((row) => !isThere(row))]
  const outcomes = new Map<string, Outcome>(missing().map((id) => [id, null]))

  if (added.length > 0) for (const [id, outcome] of await addRows(sending(added))) outcomes.set(id, outcome)
  for (let start = 0; start < known.length && !isOffline(); start += CHANGES_AT_ONCE) {
    const together = known.slice(start, start + CHANGES_AT_ONCE)
    const answers = await Promise.all(together.map((row) => sendChanges(sending([row]))))
    for (const [index, { id }] of together.entries()) outcomes.set(id, answers[index] ?? null)
  }
  // One after the other, because two rows may have taken each other's place.
  for (const [id, outcome] of outcomes) {
    if (outcome && !outcome.retryable) outcomes.set(id, await settleRefusal(id))
  }
  return [...outcomes].map(([id, error]) => ({ id, error }))

  function isThere({ id }: Row): boolean {
    return agreements.get(id)?.isThere ?? false
  }
  function missing(): string[] {
    const found = new Set(local.map(({ id }) => id))
    return ids.filter((id) => !found.has(id))
  }
  function isOffline(): boolean {
    return [...outcomes.values()].some((outcome) => outcome?.code === 'network')
  }
  function sending(batch: readonly Row[]): Sending<Row> {
    return { context, rows, batch, options }
  }
  async function settleRefusal(id: string): Promise<Outcome> {
    const sendAgain = async () => {
      const [row] = rows.read([id])
      return row ? sendOne(sending([row])) : null
    }
    const error = await sendAgain()
    return error && !error.retryable && options.onRefusal ? options.onRefusal(id, error, sendAgain) : error
  }
}

interface Sending<Row extends LocalRow> {
  context: SyncContext
  rows: SyncedRows<Row>
  batch: readonly Row[]
  options: SendingOptions<Row>
}

async function sendOne<Row extends LocalRow>(sending: Sending<Row>): Promise<Outcome> {
  const { rows, batch } = sending
  const id = batch[0]?.id ?? ''
  if (readAgreements(rows.entity, [id]).get(id)?.isThere) return sendChanges(sending)
  return (await addRows(sending)).get(id) ?? null
}

/**
 * Rows that are there already came with an earlier try, whose answer was lost: another device may have changed them
 * since, so that they are not written over.
 */
async function addRows<Row extends LocalRow>(sending: Sending<Row>): Promise<Map<string, Outcome>> {
  const { context, rows, batch, options } = sending
  const { remote, userId } = context
  const { entity } = rows
  const attempts = noteAttempts(rows, batch)
  const sent = rows.fields.filter(([, column]) => column.sent !== 'never')
  let added: ReadonlySet<string> = new Set()
  const error = await outcomeOf(async () => {
    const values = batch.map((row) => ({ id: row.id, user_id: userId, ...toRemote(row, sent), ...options.also?.(row) }))
    added = new Set((await remote.insertMissing(entity, values)).map(({ id }) => String(id)))
  })
  assertCurrent(context)
  const outcomes = new Map<string, Outcome>(batch.map(({ id }) => [id, error]))
  if (error) {
    const concernsAll = batch.length === 1 || (error.retryable && error.code !== MISSING_PARENT)
    if (concernsAll) return outcomes
    for (const row of batch) outcomes.set(row.id, (await addRows({ ...sending, batch: [row] })).get(row.id) ?? null)
    return outcomes
  }
  const settled: Row[] = []
  const names = sent.map(([, { name }]) => name)
  let failure: Outcome = null
  for (const row of batch) {
    // Of a row that was there already, another device may have changed what follows.
    const following = added.has(row.id) ? 'all' : names
    if (failure?.code !== 'network') failure = await outcomeOf(async () => options.follow?.(row, following))
    outcomes.set(row.id, failure)
    if (!failure) settled.push(row)
  }
  assertCurrent(context)
  getDatabase().transaction(() => {
    for (const row of settled) {
      const marks = added.has(row.id) ? marksOf(rows, row) : (attempts.get(row.id) ?? new Map())
      agree(entity, row.id, { isThere: true, marks })
    }
  })
  for (const row of settled) {
    if (!added.has(row.id)) outcomes.set(row.id, await sendChanges({ ...sending, batch: [row] }, true))
  }
  return outcomes
}

/** Before a sending that may arrive without an answer: what was sent differently before is in doubt. */
function noteAttempts<Row extends LocalRow>(
  rows: SyncedRows<Row>,
  batch: readonly Row[],
): Map<string, Agreement['marks']> {
  const ids = batch.map(({ id }) => id)
  const earlier = readAgreements(rows.entity, ids)
  return getDatabase().transaction(() => {
    const attempts = batch.map((row) => {
      const agreement = earlier.get(row.id)
      const changed = agreement ? changedFields(rows, row, agreement) : []
      const marks = marksInDoubt(
        marksOf(rows, row),
        changed.map(([, { name }]) => name),
      )
      agree(rows.entity, row.id, { isThere: false, marks })
      return [row.id, marks] as const
    })
    return new Map(attempts)
  })
}

async function sendChanges<Row extends LocalRow>(sending: Sending<Row>, wasJustAdded = false): Promise<Outcome> {
  const { context, rows, batch, options } = sending
  const { entity } = rows
  const id = batch[0]?.id ?? ''
  const [row] = rows.read([id])
  const agreement = row && readAgreements(entity, [id]).get(id)
  if (!agreement) return null
  const changed = changedFields(rows, row, agreement)
  const patch = { ...toRemote(row, changed), ...options.also?.(row) }
  if (Object.keys(patch).length === 0) return null
  const names = changed.map(([, { name }]) => name)
  agree(entity, id, { isThere: true, marks: marksInDoubt(agreement.marks, names) })
  let isThere = true
  const error = await outcomeOf(async () => {
    isThere = (await context.remote.updateMatching(entity, context.userId, { id }, patch)) > 0
    if (isThere) await options.follow?.(row, names)
  })
  assertCurrent(context)
  if (error) return error
  if (!isThere) {
    // Neither to be added nor to be found: it is another account's.
    if (wasJustAdded) return new SyncRemoteError(`${entity} ${id} can't be written`, '42501', false)
    doubtExistence(entity, id)
    return (await addRows(sending)).get(id) ?? null
  }
  const current = marksOf(rows, row)
  const marks = new Map([...agreement.marks, ...names.map((name) => [name, current.get(name) ?? ''] as const)])
  agree(entity, id, { isThere: true, marks })
  return null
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
