import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import Connection from 'better-sqlite3'
import { eq, inArray, sql } from 'drizzle-orm'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getCurrentUserId, getDatabase, getUserDbPath, LOCAL_USER_ID } from '../data/database.ts'
import { CLAIMED_BY } from '../data/local-mode-import.ts'
import { clearSearchedTable } from '../data/search-index.ts'
import { history, memoTags, syncState } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'

export type DeletionTarget = { ids: readonly string[] } | 'all'

export interface DeletionResult {
  deleted: number
  /** Of the entries that were found. */
  ids: string[]
}

interface FoundEntry {
  id: string
  path: string | null
}

const log = getLogger('HistoryDeletion')

/**
 * Removes entries of the open database with their tags, and afterwards their recordings. It tells the
 * cloud nothing, because deletions that come from there pass here too; `alongside` runs in the same
 * transaction for whoever has to.
 */
export function deleteHistoryLocally(
  target: DeletionTarget,
  alongside?: (result: DeletionResult) => void,
): DeletionResult {
  if (target !== 'all' && target.ids.length === 0) return { deleted: 0, ids: [] }
  const { found, result } = getDatabase().transaction(() => {
    const found = findEntries(target)
    const result = { deleted: deleteEntries(target, found), ids: found.map(({ id }) => id) }
    alongside?.(result)
    return { found, result }
  })
  if (result.deleted > 0) void removeRecordingFiles(unsharedRecordings(found))
  return result
}

/** Where dictations are recorded, for all accounts of this machine. */
export function recordingsDir(): string {
  return join(app.getPath('userData'), 'recordings')
}

/** Whether the program made the file: an entry may also name the user's own media, which is not ours to delete. */
export function isAppRecordingPath(path: string | null | undefined, folder = recordingsDir()): path is string {
  if (typeof path !== 'string' || path.trim() === '') return false
  const absolute = (location: string) => {
    const resolved = resolve(location)
    return process.platform === 'win32' ? resolved.toLowerCase() : resolved
  }
  const prefix = absolute(folder) + sep
  const file = absolute(path)
  return file.startsWith(prefix) && file.length > prefix.length
}

export async function removeRecordingFiles(paths: readonly (string | null | undefined)[]): Promise<number> {
  let removed = 0
  for (const path of paths) {
    if (!isAppRecordingPath(path)) continue
    try {
      await rm(path)
      removed++
    } catch (thrown) {
      if ((thrown as NodeJS.ErrnoException).code !== 'ENOENT') log.warn(`Recording delete failed: ${causeOf(thrown)}`)
    }
  }
  return removed
}

/** As one parameter, because a statement takes only so many. */
function listed(ids: readonly string[]) {
  return sql`(SELECT value FROM json_each(${JSON.stringify(ids)}))`
}

function findEntries(target: DeletionTarget): FoundEntry[] {
  return getDatabase()
    .select({ id: history.id, path: history.audioLocalPath })
    .from(history)
    .where(target === 'all' ? undefined : inArray(history.id, listed(target.ids)))
    .all()
}

function deleteEntries(target: DeletionTarget, found: FoundEntry[]): number {
  const database = getDatabase()
  if (target === 'all') {
    database.delete(memoTags).run()
    return clearSearchedTable(database.$client, 'history')
  }
  const ids = listed(found.map(({ id }) => id))
  database.delete(memoTags).where(inArray(memoTags.historyId, ids)).run()
  return database.delete(history).where(inArray(history.id, ids)).run().changes
}

/**
 * An account that took over the local mode's entries shares their recordings with it: a file goes only
 * when neither of the two names it any more.
 */
function unsharedRecordings(found: FoundEntry[]): string[] {
  const own = found.filter((entry): entry is { id: string; path: string } => isAppRecordingPath(entry.path))
  if (own.length === 0) return []
  let other: Connection.Database | undefined
  try {
    const otherPath = sharingDatabasePath()
    if (!otherPath || !existsSync(otherPath)) return own.map(({ path }) => path)
    other = new Connection(otherPath, { readonly: true })
    const namedByOther = other.prepare<[string, string]>('SELECT 1 FROM history WHERE id = ? AND audio_local_path = ?')
    return own.filter(({ id, path }) => !namedByOther.get(id, path)).map(({ path }) => path)
  } catch (thrown) {
    log.warn(`Recordings kept, because another account may still need them: ${causeOf(thrown)}`)
    return []
  } finally {
    other?.close()
  }
}

function sharingDatabasePath(): string | undefined {
  if (getCurrentUserId() !== LOCAL_USER_ID) return getUserDbPath(LOCAL_USER_ID)
  const claim = getDatabase().select().from(syncState).where(eq(syncState.key, CLAIMED_BY)).get()
  return claim && getUserDbPath(claim.value)
}
