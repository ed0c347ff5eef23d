import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Connection from 'better-sqlite3'
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3'
import { app } from 'electron'
import { causeOf, ErrorCode, reasonOf, VyraError } from '../../shared/errors.ts'
import { bringToDisk } from '../system/atomic-file.ts'
import { LateListener } from '../system/late-listener.ts'
import { Listeners } from '../system/listeners.ts'
import { getLogger } from '../system/logger.ts'
import { emitAccountScopeChanged, isValidScopeId, LOCAL_SCOPE_ID } from './account-scope.ts'
import { isDamage, isDiskFull, repairOnDemand, setDamagedAside } from './damage.ts'
import { archiveLegacyDatabase } from './legacy-database.ts'
import { applySchema } from './schema.ts'

export const LOCAL_USER_ID = LOCAL_SCOPE_ID

/**
 * Typed queries over the tables of tables.ts; `$client` takes plain SQL on the same connection. A write that
 * answers its rows ends in `returning().all()`: `get()` stops before the commit, and a full disk would pass
 * for success.
 */
export type AccountDatabase = BetterSQLite3Database & { $client: Connection.Database }

interface OpenDatabase {
  database: AccountDatabase
  userId: string
}

/** In a database from its making until the first copy of what its account made in the local mode. */
export const IS_NEW = 'isNew'

/** For all that is stored together. */
const TO_DISK_AFTER_MS = 100

const log = getLogger('database')
const staleListeners = new Listeners<AccountDatabase>((thrown) =>
  log.warn(`Database cache listener failed: ${causeOf(thrown)}`),
)
const damage = new LateListener<string>()
let current: OpenDatabase | undefined

/**
 * The database of whoever uses the program now. Ask for it in each operation and never keep it across
 * an `await`: after a switch the old one is closed.
 */
export function getDatabase(): AccountDatabase {
  if (!current) throw openFailure('Database not initialized. Sign in first (openForUser).')
  return current.database
}

export function isDatabaseOpen(): boolean {
  return current !== undefined
}

export function getCurrentUserId(): string | null {
  return current?.userId ?? null
}

/** For whoever caches what a database holds: called before it closes and after rows were copied into it. */
export function onDatabaseStale(listener: (database: AccountDatabase) => void): () => void {
  return staleListeners.add(listener)
}

/** Tells everyone who keeps something from this database in memory to read it anew. */
export function announceStale(database: AccountDatabase): void {
  staleListeners.tell(database)
}

/** For whoever tells the user that a fresh database has replaced a damaged one, whose new path it gets. */
export const onDatabaseSetAside = (tell: (path: string) => void) => damage.listen(tell)

/** After a deletion: the deleted texts would else stay readable in it until new ones take their place. */
export function emptyWriteAheadLog(): void {
  const { $client } = getDatabase()
  // Whoever deletes within a larger transaction empties it afterwards.
  if ($client.inTransaction) return
  try {
    $client.pragma('wal_checkpoint(TRUNCATE)')
  } catch (thrown) {
    // It needs room that a full disk lacks, and what follows a deletion, such as removing its files, makes some.
    log.warn(`Deleted texts stay in the write-ahead log for now: ${causeOf(thrown)}`)
  }
}

let isOnItsWay = false

/** After what the user said or made, which the system may keep in memory for half a minute: the power may fail. */
export function bringRowsToDisk(): void {
  if (isOnItsWay) return
  isOnItsWay = true
  setTimeout(() => {
    isOnItsWay = false
    if (current) bringToDisk(`${current.database.$client.name}-wal`).catch(() => {})
  }, TO_DISK_AFTER_MS).unref()
}

export function getUserDbPath(userId: string): string {
  if (!isValidScopeId(userId)) throw openFailure(`Invalid userId for DB path: "${userId}"`)
  return join(app.getPath('userData'), 'users', userId, 'vyra.db')
}

export function openLocal(): { created: boolean; dbPath: string } {
  return openForUser(LOCAL_USER_ID)
}

/** Switches to an account's database. Until the new one is open and complete the old one stays current. */
export function openForUser(userId: string): { created: boolean; dbPath: string } {
  if (!userId) throw openFailure('openForUser requires a userId')
  if (current?.userId === userId) {
    log.info(`Database already open for user: ${userId}`)
    return { created: false, dbPath: getUserDbPath(userId) }
  }
  archiveLegacyDatabase()
  const dbPath = getUserDbPath(userId)
  const existed = existsSync(dbPath)
  mkdirSync(dirname(dbPath), { recursive: true })
  log.info(`Opening database for user ${userId} at: ${dbPath} (existed=${existed})`)
  const { database, aside } = openOrReplace(dbPath, userId)
  closeCurrent()
  current = { database, userId }
  log.info(`Database opened for user: ${userId}`)
  emitAccountScopeChanged(userId)
  if (aside) damage.tell(aside)
  return { created: !existed, dbPath }
}

export function closeCurrent(): void {
  if (!current) return
  const { database, userId } = current
  announceStale(database)
  try {
    database.$client.close()
  } catch (thrown) {
    log.warn(`Database close error: ${causeOf(thrown)}`)
  }
  current = undefined
  log.info(`Database closed (user was: ${userId})`)
}

function openOrReplace(path: string, userId: string): { database: AccountDatabase; aside?: string } {
  try {
    try {
      return { database: connect(path) }
    } catch (thrown) {
      if (!isDamage(thrown)) throw thrown
      const aside = setDamagedAside(path)
      log.error(`Damaged database set aside: ${path} -> ${aside} (${causeOf(thrown)})`)
      return { database: connect(path), aside }
    }
  } catch (thrown) {
    const isFull = isDiskFull(thrown, path)
    const cause = isFull ? 'the disk is full' : causeOf(thrown)
    log.error(`Failed to open database for user ${userId}: ${cause} (keeping ${current?.userId ?? 'none'} open)`)
    throw openFailure(`Failed to open user DB: ${cause}`).because(
      isFull ? 'error.diskFull' : (reasonOf(thrown)?.key ?? 'error.read'),
    )
  }
}

function connect(path: string): AccountDatabase {
  const isNew = !existsSync(path)
  const connection = new Connection(path)
  try {
    applySchema(connection)
    if (isNew) connection.prepare("INSERT INTO sync_state VALUES (?, '1', ?)").run(IS_NEW, Date.now())
    repairOnDemand(connection)
    return drizzle({ client: connection })
  } catch (thrown) {
    try {
      connection.close()
    } catch {
      // What matters is why it could not be opened.
    }
    throw thrown
  }
}

function openFailure(message: string): VyraError {
  return new VyraError(ErrorCode.DBOpenFailed, message)
}
