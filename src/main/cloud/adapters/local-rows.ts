import { eq, inArray, sql } from 'drizzle-orm'
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { getDatabase } from '../../data/database.ts'
import { prepared } from '../../data/prepared.ts'
import type { LocalVersion } from '../sync-types.ts'

type TableWithId = SQLiteTable & { id: SQLiteColumn }

const readings = new WeakMap<TableWithId, ReturnType<typeof readingOf>>()

/** The rows that there still are. */
export function readRows<Table extends TableWithId>(table: Table, ids: readonly string[]): Table['$inferSelect'][] {
  const reading = readings.get(table) ?? readingOf(table)
  readings.set(table, reading)
  return reading().all({ ids: JSON.stringify(ids) })
}

/** The ids are one parameter, because a statement takes only so many. */
function readingOf(table: TableWithId) {
  const listed = sql`(SELECT value FROM json_each(${sql.placeholder('ids')}))`
  return prepared((database) => database.select().from(table).where(inArray(table.id, listed)).prepare())
}

/** Adds a row, or changes some fields of the one that is there. */
export function putRow<Table extends TableWithId>(
  table: Table,
  { id, ...values }: Partial<Table['$inferInsert']> & { id: string },
  stored: Table['$inferSelect'] | undefined,
): void {
  if (!stored) {
    getDatabase()
      .insert(table)
      .values({ id, ...values } as Table['$inferInsert'])
      .run()
    return
  }
  const changes = Object.entries(values).filter(([field, value]) => stored[field] !== value)
  if (changes.length === 0) return
  getDatabase()
    .update(table)
    .set(Object.fromEntries(changes) as Partial<Table['$inferInsert']>)
    .where(eq(table.id, id))
    .run()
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
