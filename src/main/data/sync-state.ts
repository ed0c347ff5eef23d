import { eq, like } from 'drizzle-orm'
import { getDatabase } from './database.ts'
import { syncState } from './tables.ts'

/** Marks that belong to the open account's database and to no single row of it. */
export function getSyncState(key: string): string | null {
  return getDatabase().select().from(syncState).where(eq(syncState.key, key)).get()?.value ?? null
}

/** Those whose keys begin so. */
export function listSyncStates(beginning: string): (typeof syncState.$inferSelect)[] {
  return getDatabase()
    .select()
    .from(syncState)
    .where(like(syncState.key, `${beginning}%`))
    .all()
}

export function setSyncState(key: string, value: string, now = Date.now()): void {
  getDatabase()
    .insert(syncState)
    .values({ key, value, updatedAt: now })
    .onConflictDoUpdate({ target: syncState.key, set: { value, updatedAt: now } })
    .run()
}

export function deleteSyncState(key: string): void {
  getDatabase().delete(syncState).where(eq(syncState.key, key)).run()
}
