import type Connection from 'better-sqlite3'
import { aroundStatements } from './around-statements.ts'

/** For a lock that has outlasted the usual patience. */
const SHORT_MS = 50

/**
 * Hotkeys, and texts on their way into a window, stand still while a write waits for another program's lock. After one
 * has waited in vain, the others fail soon, until one gets through.
 */
export function waitOnceForLocks(connection: Connection.Database): void {
  const patienceMs = connection.pragma('busy_timeout', { simple: true })
  let isLocked = false
  const setLocked = (value: boolean) => {
    if (value === isLocked) return
    isLocked = value
    connection.pragma(`busy_timeout = ${value ? SHORT_MS : patienceMs}`)
  }
  aroundStatements(connection, (execute, { readonly }) => (...values) => {
    try {
      const answer = execute(...values)
      if (!readonly) setLocked(false)
      return answer
    } catch (thrown) {
      if ((thrown as { code?: unknown }).code === 'SQLITE_BUSY') setLocked(true)
      throw thrown
    }
  })
}
