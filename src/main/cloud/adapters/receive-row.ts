import { isDeepStrictEqual } from 'node:util'
import { getDatabase } from '../../data/database.ts'
import { agree, isInDoubt, markOf, readAgreements } from '../agreements.ts'
import { pendingOp } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { ApplyAnswer } from '../sync-types.ts'
import { changedFields, type LocalRow, meetFields, type SyncedRows } from './synced-rows.ts'
import { isUuid, ms } from './values.ts'

interface ReceivingOptions<Row extends LocalRow> {
  /** A new row whole, and of one that is there already what is different. */
  put(values: Partial<Row> & LocalRow, stored: Row | undefined, isNews: boolean): void
  /** Answers nothing for a row that can be stored. */
  refuse?(received: Partial<Row>, stored: Row | undefined): Exclude<ApplyAnswer, true> | undefined
  /** Fields that no other device can change for now. */
  keeps?(stored: Row): readonly (keyof Row)[]
}

/**
 * Stores what the server says of a row, but for the fields that were changed here and still wait to be sent. Answers
 * whether that was news: what this device has sent comes back with the server's time, and what was read before is
 * read again.
 */
export function receiveRow<Row extends LocalRow>(
  rows: SyncedRows<Row>,
  remote: RemoteRow,
  { put, refuse, keeps }: ReceivingOptions<Row>,
): ApplyAnswer {
  meetFields(rows)
  const { entity, fields } = rows
  const { id } = remote
  if (!isUuid(id)) return false
  const [stored] = rows.read([id])
  const updatedAt = ms(remote.updated_at, Date.now())
  const received: Record<string, unknown> = {}
  const agreement = readAgreements(entity, [id]).get(id) ?? { isThere: false, marks: new Map<string, string>() }
  const isWaiting = stored !== undefined && pendingOp(entity, id) === 'upsert'
  const marks = new Map(agreement.marks)
  for (const [field, { name, receive }] of fields) {
    // A server that lags behind says nothing of it.
    if (stored && !(name in remote)) continue
    const value = receive(remote[name], updatedAt)
    if (value === undefined) return false
    received[field] = value
    // What went with a lost answer goes again, for what should have followed it.
    if (!(isWaiting && isInDoubt(agreement, name))) marks.set(name, markOf(value))
  }
  const refusal = refuse?.(received as Partial<Row>, stored)
  if (refusal !== undefined) return refusal

  const current = stored as Record<string, unknown> | undefined
  const changedHere = isWaiting ? changedFields(rows, stored, agreement) : []
  const kept = new Set<unknown>(changedHere.map(([field]) => field))
  for (const field of (stored && keeps?.(stored)) ?? []) kept.add(field)
  for (const [field, { sent }] of fields) if (sent === 'once') kept.add(field)
  const changes = Object.entries(received).filter(
    ([field, value]) => !current || !(kept.has(field) || isDeepStrictEqual(value, current[field])),
  )
  const values = { id, ...Object.fromEntries(changes), ...(changedHere.length === 0 && { updatedAt }) }
  const isThere = agreement.isThere || !isWaiting
  const isAgreed =
    agreement.isThere === isThere && [...marks].every(([name, mark]) => agreement.marks.get(name) === mark)
  const store = () => put(values as unknown as Partial<Row> & LocalRow, stored, changes.length > 0)
  if (isAgreed) store()
  else {
    getDatabase().transaction(() => {
      store()
      agree(entity, id, { isThere, marks })
    })
  }
  return changes.length > 0
}
