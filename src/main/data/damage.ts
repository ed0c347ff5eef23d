import { existsSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type Connection from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { rebuildSearchIndex } from './search-index.ts'
import { fileTimestamp, renameDatabase } from './set-aside.ts'

const log = getLogger('database')

/** Below this the database can't even open its side files, and says so in other words. */
const FULL_DISK_BYTES = 256 * 1024

/** Only what no later try can mend: a locked file or a failing disk says something else. */
export function isDamage(thrown: unknown): boolean {
  const code = codeOf(thrown)
  return code === 'SQLITE_NOTADB' || code.startsWith('SQLITE_CORRUPT')
}

export function isDiskFull(thrown: unknown, path: string): boolean {
  const code = codeOf(thrown)
  if (code === 'SQLITE_FULL' || code === 'ENOSPC') return true
  if (!/^SQLITE_(IOERR|CANTOPEN)/.test(code)) return false
  try {
    const { bavail, bsize } = statfsSync(dirname(path))
    return bavail * bsize < FULL_DISK_BYTES
  } catch {
    return false
  }
}

/** Whether it is the database, or the disk, that can't be written now, and not the row that is at fault. */
export function isUnwritable(thrown: unknown): boolean {
  return /^(SQLITE_(FULL|IOERR|BUSY|CANTOPEN|READONLY|CORRUPT|NOTADB)|ENOSPC|EDQUOT|EROFS)/.test(codeOf(thrown))
}

function codeOf(thrown: unknown): string {
  return String((thrown as { code?: unknown } | null)?.code ?? '')
}

/** Gives a damaged database another name, so that a fresh one can take its place, and answers that name. */
export function setDamagedAside(path: string): string {
  const aside = path.replace(/\.db$/, `.damaged-${fileTimestamp()}.db`)
  renameDatabase(path, aside)
  rmSync(markOf(path), { force: true })
  return aside
}

/**
 * Whether the last run met damage that rebuilding the search tables didn't cure. To look through the whole
 * file at each start would take seconds for years of records.
 */
export function isFoundDamaged(path: string, connection: Connection.Database): boolean {
  if (!existsSync(markOf(path))) return false
  try {
    // The records are what counts.
    rebuildSearchIndex(connection)
  } catch (thrown) {
    log.warn(`Search index not made anew: ${causeOf(thrown)}`)
  }
  const verdict = connection.pragma('quick_check(1)', { simple: true })
  if (verdict === 'ok') rmSync(markOf(path), { force: true })
  return verdict !== 'ok'
}

/**
 * A damaged search table fails every change of the records that it belongs to. The first statement that
 * meets it makes the search tables anew from the records, and is done again.
 */
export function repairOnDemand(connection: Connection.Database, path: string): void {
  let isBeyondRepair = false
  const prepare = connection.prepare.bind(connection)
  connection.prepare = ((source: string) => {
    const statement = prepare(source)
    for (const name of ['run', 'get', 'all'] as const) {
      const execute = statement[name].bind(statement) as (...values: unknown[]) => unknown
      const value = (...values: unknown[]) => executeRepairing(() => execute(...values))
      Object.defineProperty(statement, name, { value, configurable: true })
    }
    return statement
  }) as typeof connection.prepare

  function executeRepairing(execute: () => unknown): unknown {
    try {
      return execute()
    } catch (thrown) {
      if (isBeyondRepair || !mayBeDamagedIndex(thrown)) throw thrown
      try {
        log.warn(`Search index is damaged and made anew: ${causeOf(thrown)}`)
        rebuildSearchIndex(connection)
        return execute()
      } catch (failure) {
        isBeyondRepair = isDamage(failure)
        if (isBeyondRepair) markDamaged(path)
        throw thrown
      }
    }
  }
}

/** A damaged entry can claim a length for which there is no memory, and an index can lose its settings or its parts. */
function mayBeDamagedIndex(thrown: unknown): boolean {
  return (
    isDamage(thrown) ||
    codeOf(thrown) === 'SQLITE_NOMEM' ||
    /^(?:invalid fts5 file format|vtable constructor failed|(?:constraint failed|SQL logic error)$|no such table: main\.(?:\w+_fts|rag_words)_)/.test(
      causeOf(thrown),
    )
  )
}

function markDamaged(path: string): void {
  log.error('The database is damaged; it is checked and set aside at the next start')
  try {
    writeFileSync(markOf(path), '')
  } catch (thrown) {
    log.warn(`The damage could not be noted: ${causeOf(thrown)}`)
  }
}

function markOf(path: string): string {
  return `${path}-damaged`
}
