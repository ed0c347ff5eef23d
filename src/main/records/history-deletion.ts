import { rm } from 'node:fs/promises'
import { resolve, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { inArray, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { recordingsDir } from '../audio/recording-store.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { rowsOfAccounts } from '../data/local-row-owners.ts'
import { clearSearchedTable } from '../data/search-index.ts'
import { listSyncStates } from '../data/sync-state.ts'
import { history, memoTags, syncState } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { listed } from './history-queries.ts'

type DeletionTarget = { ids: readonly string[] } | 'all'

interface DeletionResult {
  deleted: number
  /** Of the entries that were found. */
  ids: string[]
}

interface FoundEntry {
  id: string
  path: string | null
}

/** Keys of the rows that name recordings without an entry, until they are gone. */
const REMOVAL = 'recordingRemoval:'

const log = getLogger('HistoryDeletion')

/** Recordings that are looked at in one go, so that clearing years of history holds nothing else up. */
const BATCH = 1000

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
    const ids = found.map(({ id }) => id)
    const result = { deleted: deleteEntries(target, ids), ids }
    noteRemovals(found)
    alongside?.(result)
    return { found, result }
  })
  if (result.deleted > 0) {
    emptyWriteAheadLog()
    startRemoval(found)
  }
  return result
}

/** Removes the recordings that a deletion left behind when the program ended, now and for each account to come. */
export function finishRemovals(): void {
  const finish = () => startRemoval(notedRemovals())
  onAccountScopeChanged(finish)
  finish()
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

/** Answers the entries whose files are still there. */
async function removeRecordingFiles(recordings: readonly FoundEntry[]): Promise<FoundEntry[]> {
  const left: FoundEntry[] = []
  for (const recording of recordings) {
    if (!isAppRecordingPath(recording.path)) continue
    try {
      await rm(recording.path, { force: true })
    } catch (thrown) {
      left.push(recording)
      log.warn(`Recording delete failed: ${causeOf(thrown)}`)
    }
  }
  return left
}

/** In the deletion's own transaction: afterwards nothing else knows of the files. */
function noteRemovals(found: readonly FoundEntry[]): void {
  const recordings = JSON.stringify(found.filter(({ path }) => isAppRecordingPath(path)))
  getDatabase().run(sql`INSERT OR REPLACE INTO ${syncState} (key, value, updated_at)
    SELECT ${REMOVAL} || json_extract(value, '$.id'), json_extract(value, '$.path'), ${Date.now()}
    FROM json_each(${recordings})`)
}

function notedRemovals(): FoundEntry[] {
  return listSyncStates(REMOVAL).map(({ key, value }) => ({ id: key.slice(REMOVAL.length), path: value }))
}

function startRemoval(found: readonly FoundEntry[]): void {
  removeRecordings(found).catch((thrown) => log.warn(`Recordings not removed yet: ${causeOf(thrown)}`))
}

function findEntries(target: DeletionTarget): FoundEntry[] {
  const database = getDatabase()
  const ofAccounts = rowsOfAccounts(database.$client, 'history')
  return database
    .select({ id: history.id, path: history.audioLocalPath })
    .from(history)
    .where(target === 'all' ? undefined : inArray(history.id, listed(target.ids)))
    .all()
    .map(({ id, path }) => ({ id, path: ofAccounts.has(id) ? null : path }))
}

function deleteEntries(target: DeletionTarget, found: readonly string[]): number {
  const database = getDatabase()
  if (target === 'all') {
    database.delete(memoTags).run()
    return clearSearchedTable(database.$client, 'history')
  }
  const ids = listed(found)
  database.delete(memoTags).where(inArray(memoTags.historyId, ids)).run()
  return database.delete(history).where(inArray(history.id, ids)).run().changes
}

async function removeRecordings(found: readonly FoundEntry[]): Promise<void> {
  const recordings = found.filter(({ path }) => isAppRecordingPath(path))
  if (recordings.length === 0) return
  const database = getDatabase()
  for (let start = 0; start < recordings.length; start += BATCH) {
    const batch = recordings.slice(start, start + BATCH)
    const left = new Set(await removeRecordingFiles(batch))
    // The rest is finished when this account is opened again.
    if (!database.$client.open) return
    const done = batch.filter((recording) => !left.has(recording)).map(({ id }) => REMOVAL + id)
    database
      .delete(syncState)
      .where(inArray(syncState.key, listed(done)))
      .run()
    await setImmediate()
  }
}
