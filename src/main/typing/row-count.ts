import { count, type SQL } from 'drizzle-orm'
import type { SQLiteTable } from 'drizzle-orm/sqlite-core'
import { getDatabase } from '../data/database.ts'

export function countRows(table: SQLiteTable, condition?: SQL): number {
  return getDatabase().select({ total: count() }).from(table).where(condition).get()?.total ?? 0
}
