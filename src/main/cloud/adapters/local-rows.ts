import { eq, inArray, sql } from 'drizzle-orm'
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { getDatabase } from '../../data/database.ts'

type TableWithId = SQLiteTable & { id: SQLiteColumn }

/** The rows that there still are, as one parameter, because a statement takes only so many. */
export function readRows<Table extends TableWithId>(table: Table, ids: readonly string[]): Table['$inferSelect'][] {
  const listed = sql`(SELECT value FROM json_each(${JSON.stringify(ids)}))`
  return getDatabase().select().from(table).where(inArray(table.id, listed)).all()
}

export function hasRow(table: TableWithId, id: string): boolean {
  return getDatabase().select({ id: table.id }).from(table).where(eq(table.id, id)).get() !== undefined
}

export function deleteRow(table: TableWithId, id: string): boolean {
  return getDatabase().delete(table).where(eq(table.id, id)).run().changes > 0
}
