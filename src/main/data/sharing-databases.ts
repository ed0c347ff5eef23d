import { existsSync } from 'node:fs'
import Connection from 'better-sqlite3'
import { getCurrentUserId, getDatabase, getUserDbPath, LOCAL_USER_ID } from './database.ts'
import { accountsSharing } from './local-row-owners.ts'

/**
 * Asks the databases whose rows may name the same files as those of the open one: an account that took over rows
 * of the local mode shares their recordings with it. Answers what each of them says.
 */
export function askSharingDatabases<Answer>(ask: (database: Connection.Database) => Answer): Answer[] {
  const isLocal = getCurrentUserId() === LOCAL_USER_ID
  const others = isLocal ? accountsSharing(getDatabase().$client) : [LOCAL_USER_ID]
  const paths = others.map(getUserDbPath).filter((path) => existsSync(path))
  return paths.map((path) => {
    const database = new Connection(path, { readonly: true })
    try {
      return ask(database)
    } finally {
      database.close()
    }
  })
}
