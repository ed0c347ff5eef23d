import { and, asc, count, eq, gt, gte, lte, sql } from 'drizzle-orm'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { getDatabase } from '../data/database.ts'
import { prepared } from '../data/prepared.ts'
import { syncOutbox } from '../data/tables.ts'
import type { SyncRemoteError } from './sync-errors.ts'

export type ChangeOp = 'upsert' | 'delete'

export interface OutboxEntry {
  entity: string
  rowId: string
  op: ChangeOp
  /** Grows with each change, so that a push in flight completes nothing newer than what it sent. */
  version: number
  attempts: number
}

/** A row that the server keeps refusing waits here until the user asks for another try or changes it. */
const PARKED_AT = Number.MAX_SAFE_INTEGER
const RETRY_BASE_MS = 5000
const RETRY_MAX_MS = 600_000
const NON_RETRYABLE_DELAY_MS = 3_600_000
const REFUSALS_BEFORE_PARKING = 5
const ERROR_LENGTH = 500

const ALL_FIELDS = '*'

/**
 * Notes a change, folded into whatever waits for the same row. A late upsert never turns a deletion back:
 * a title that is ready after the user deleted its entry must not keep the entry on the server.
 */
export function enqueueChange(
  entity: SyncEntity,
  rowId: string,
  op: ChangeOp,
  changed: readonly string[] = [ALL_FIELDS],
): void {
  const fields = new Set([...waitingFields(entity, rowId), ...changed])
  enqueueing().run({ entity, rowId, op, fields: [...fields].join(), now: Date.now() })
}

function waitingFields(entity: SyncEntity, rowId: string): string[] {
  return (lookingUp().get({ entity, rowId })?.fields ?? '').split(',').filter(Boolean)
}

/** Tells of each field of a row whether it was changed here, and the server has yet to hear of it. */
export function whatWaits(entity: SyncEntity, rowId: string): (field: string) => boolean {
  const fields = waitingFields(entity, rowId)
  return (field) => fields.includes(field) || fields.includes(ALL_FIELDS)
}

const { placeholder } = sql

const enqueueing = prepared((database) =>
  database
    .insert(syncOutbox)
    .values({
      entity: placeholder('entity'),
      rowId: placeholder('rowId'),
      op: placeholder('op'),
      fields: placeholder('fields'),
      queuedAt: placeholder('now'),
    })
    .onConflictDoUpdate({
      target: [syncOutbox.entity, syncOutbox.rowId],
      set: {
        op: sql`iif(excluded.op = 'delete', 'delete', ${syncOutbox.op})`,
        fields: sql`excluded.fields`,
        version: sql`${syncOutbox.version} + 1`,
        queuedAt: sql`excluded.queued_at`,
        attempts: 0,
        nextAttemptAt: 0,
        lastError: null,
      },
    })
    .prepare(),
)

export function listDueEntries(now = Date.now(), only?: SyncEntity): OutboxEntry[] {
  const { entity, rowId, op, version, attempts, nextAttemptAt } = syncOutbox
  return getDatabase()
    .select({ entity, rowId, op, version, attempts })
    .from(syncOutbox)
    .where(and(only && eq(entity, only), lte(nextAttemptAt, now)))
    .orderBy(asc(syncOutbox.queuedAt))
    .all()
}

export function completeEntry(entry: OutboxEntry): void {
  getDatabase().delete(syncOutbox).where(isUnchanged(entry)).run()
}

export function failEntry(entry: OutboxEntry, error: SyncRemoteError, now = Date.now()): void {
  const stored = getDatabase()
    .select({ attempts: syncOutbox.attempts })
    .from(syncOutbox)
    .where(isUnchanged(entry))
    .get()
  const attempts = (stored?.attempts ?? 0) + 1
  getDatabase()
    .update(syncOutbox)
    .set({
      attempts,
      nextAttemptAt: nextAttemptAt(attempts, error.retryable, now),
      lastError: error.message.slice(0, ERROR_LENGTH),
    })
    .where(isUnchanged(entry))
    .run()
}

function nextAttemptAt(attempts: number, retryable: boolean, now: number): number {
  if (retryable) return now + Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** Math.min(attempts - 1, 10))
  return attempts >= REFUSALS_BEFORE_PARKING ? PARKED_AT : now + NON_RETRYABLE_DELAY_MS
}

/** Whatever waits for the row is moot. */
export function dropEntry(entity: SyncEntity, rowId: string): void {
  getDatabase().delete(syncOutbox).where(isRow(entity, rowId)).run()
}

export function pendingOp(entity: SyncEntity, rowId: string): ChangeOp | null {
  return lookingUp().get({ entity, rowId })?.op ?? null
}

const lookingUp = prepared((database) =>
  database
    .select({ op: syncOutbox.op, fields: syncOutbox.fields })
    .from(syncOutbox)
    .where(and(eq(syncOutbox.entity, placeholder('entity')), eq(syncOutbox.rowId, placeholder('rowId'))))
    .prepare(),
)

/** Of every waiting row, parked ones included. */
export function pendingOps(entity: SyncEntity): Map<string, ChangeOp> {
  const { rowId, op } = syncOutbox
  const rows = getDatabase().select({ rowId, op }).from(syncOutbox).where(eq(syncOutbox.entity, entity)).all()
  return new Map(rows.map((row) => [row.rowId, row.op]))
}

/** For someone who asks for another try: also of what would wait for an hour after a refusal. */
export function releaseParkedEntries(): void {
  getDatabase().update(syncOutbox).set({ attempts: 0, nextAttemptAt: 0 }).where(gt(syncOutbox.nextAttemptAt, 0)).run()
}

export function outboxCounts(): { pending: number; parked: number } {
  const rows = (condition?: ReturnType<typeof gte>) =>
    getDatabase().select({ number: count() }).from(syncOutbox).where(condition).get()?.number ?? 0
  const parked = rows(gte(syncOutbox.nextAttemptAt, PARKED_AT))
  return { pending: rows() - parked, parked }
}

function isRow(entity: string, rowId: string) {
  return and(eq(syncOutbox.entity, entity), eq(syncOutbox.rowId, rowId))
}

function isUnchanged({ entity, rowId, version }: OutboxEntry) {
  return and(isRow(entity, rowId), eq(syncOutbox.version, version))
}
