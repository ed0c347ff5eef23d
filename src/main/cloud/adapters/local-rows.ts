import { eq, inArray, sql } from 'drizzle-orm'
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { getDatabase } from '../../data/database.ts'
import type { LocalVersion } from '../sync-types.ts'

export type TableWithId = SQLiteTable & { id: SQLiteColumn }

/** The rows that there still are, as one parameter, because a statement takes only so many. */
export function readRows<Table extends TableWithId>(table: Table, ids: readonly string[]): Table['$inferSelect'][] {
  const listed = sql`(SELECT value FROM json_each(${JSON.stringify(ids)}))`
  return getDatabase().select().from(table).where(inArray(table.id, listed)).all()
}

/**
 * Stores what a remote row says of a local one. Answers whether that was news: what this device has sent comes
 * back with the server's time, and what was read before is read again.
 */
export function storeRemoteRow<Table extends TableWithId>(
  table: Table,
  id: string,
  values: Partial<Table['$inferInsert']>,
  atInsert: Partial<Table['$inferInsert']>,
): boolean {
  const [stored] = readRows(table, [id]) as Record<string, unknown>[]
  if (!stored) {
    const row = { id, ...values, ...atInsert } as Table['$inferInsert']
    getDatabase().insert(table).values(row).run()
    return true
  }
  const changes = Object.entries(values).filter(([column, value]) => stored[column] !== value)
  if (changes.length === 0) return false
  getDatabase()
    .update(table)
    .set(Object.fromEntries(changes) as Partial<Table['$inferInsert']>)
    .where(eq(table.id, id))
    .run()
  return changes.some(([column]) => column !== 'updatedAt')
}

export function listVersions(table: TableWithId & { updatedAt: SQLiteColumn }): LocalVersion[] {
  return getDatabase().select({ id: table.id, updatedAt: table.updatedAt }).from(table).all() as LocalVersion[]
}

export function hasRow(table: TableWithId, id: string): boolean {
  return getDatabase().select({ id: table.id }).from(table).where(eq(table.id, id)).get() !== undefined
}

export function deleteRow(table: TableWithId, id: string): boolean {
  return getDatabase().delete(table).where(eq(table.id, id)).run().changes > 0
}
