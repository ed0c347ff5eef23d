import { isDeepStrictEqual } from 'node:util'
import { pendingOp, whatWaits } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { ApplyAnswer } from '../sync-types.ts'
import type { LocalRow, SyncedRows } from './synced-rows.ts'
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
  { entity, fields, read }: SyncedRows<Row>,
  remote: RemoteRow,
  { put, refuse, keeps }: ReceivingOptions<Row>,
): ApplyAnswer {
  const { id } = remote
  if (!isUuid(id)) return false
  const [stored] = read([id])
  const updatedAt = ms(remote.updated_at, Date.now())
  const received: Record<string, unknown> = {}
  for (const [field, { name, receive }] of fields) {
    // A server that lags behind says nothing of it.
    if (stored && !(name in remote)) continue
    const value = receive(remote[name], updatedAt)
    if (value === undefined) return false
    received[field] = value
  }
  const refusal = refuse?.(received as Partial<Row>, stored)
  if (refusal !== undefined) return refusal

  const isWaiting = whatWaits(entity, id)
  const kept: readonly unknown[] = (stored && keeps?.(stored)) ?? []
  const changes = fields.filter(([field, { sent }]) => {
    if (!stored) return true
    if (!(field in received) || sent === 'once' || isWaiting(field) || kept.includes(field)) return false
    return !isDeepStrictEqual(received[field], stored[field as keyof Row])
  })
  const values = {
    id,
    ...Object.fromEntries(changes.map(([field]) => [field, received[field]])),
    ...(!pendingOp(entity, id) && { updatedAt }),
  }
  put(values as unknown as Partial<Row> & LocalRow, stored, changes.length > 0)
  return changes.length > 0
}
