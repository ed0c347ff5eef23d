import { statfsSync } from 'node:fs'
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
  return aside
}

/**
 * A damaged search table fails every change of the records that it belongs to. The first statement that
 * meets it makes the search tables anew from the records, and is done again.
 */
export function repairOnDemand(connection: Connection.Database): void {
  let isRepaired = false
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
      if (isRepaired || !isDamage(thrown)) throw thrown
      isRepaired = true
      log.warn(`Search index is damaged and made anew: ${causeOf(thrown)}`)
      rebuildSearchIndex(connection)
      return execute()
    }
  }
}
