import type Connection from 'better-sqlite3'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { columnsOf } from './schema.ts'

const log = getLogger('database')

/**
 * Damage in an index leaves every row readable. Copies all rows of a damaged database into a fresh one, and answers
 * whether that could be done; where a single row can't be read, nothing is copied.
 */
export function copyAllRows(damagedPath: string, fresh: Connection.Database): boolean {
  try {
    fresh.pragma('foreign_keys = OFF')
    fresh.prepare('ATTACH ? AS damaged').run(damagedPath)
    fresh.transaction(() => {
      for (const { name, sql } of storedTables(fresh)) {
        if (columnsOf(fresh, name).length === 0) fresh.exec(sql)
        const columns = fresh.prepare<[string], string>("SELECT name FROM pragma_table_info(?, 'damaged')").pluck()
        const list = columns.all(name).join(', ')
        fresh.exec(`INSERT OR REPLACE INTO main.${name} (${list}) SELECT ${list} FROM damaged.${name} NOT INDEXED`)
      }
    })()
    return true
  } catch (thrown) {
    log.warn(`Not all rows of the damaged database can be read: ${causeOf(thrown)}`)
    return false
  } finally {
    if (fresh.prepare("SELECT 1 FROM pragma_database_list WHERE name = 'damaged'").get()) fresh.exec('DETACH damaged')
    fresh.pragma('foreign_keys = ON')
  }
}

/** Without the search tables and their parts, which are filled from the others. */
function storedTables(connection: Connection.Database) {
  return connection
    .prepare<[], { name: string; sql: string }>(
      `SELECT name, sql FROM damaged.sqlite_schema WHERE type = 'table'
        AND name NOT GLOB 'sqlite_*' AND name NOT GLOB '*_fts*' AND name NOT GLOB 'rag_words*'`,
    )
    .all()
}
