import type Connection from 'better-sqlite3'

type Database = Connection.Database

/** In the local mode's database: the account that was signed in last. */
const CLAIMED_BY = 'claimedBy'

/**
 * What is made while nobody is signed in belongs to the account that was signed in last, or else to the first that
 * comes. Each sign-in settles it for the rows since the one before.
 */
export function settleOwners(local: Database, userId: string, tables: readonly string[]): void {
  const settle = local.transaction(() => {
    const isNew = !hasOwners(local)
    local.exec(`CREATE TABLE IF NOT EXISTS sync_state
        (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL);
      CREATE TABLE IF NOT EXISTS local_row_owners
        (table_name TEXT NOT NULL, row_id TEXT NOT NULL, user_id TEXT NOT NULL, is_copied INTEGER NOT NULL,
        PRIMARY KEY (table_name, row_id)) WITHOUT ROWID`)
    // An earlier version kept it under another name, and the first account under this one.
    local.prepare("UPDATE OR REPLACE sync_state SET key = ? WHERE key = 'lastAccount'").run(CLAIMED_BY)
    const claimant = local
      .prepare<[string], string>('SELECT value FROM sync_state WHERE key = ?')
      .pluck()
      .get(CLAIMED_BY)
    // The versions before it noted no more than who had taken all that there was.
    const isCopied = Number(isNew && claimant !== undefined)
    for (const table of tables) {
      local
        .prepare(`INSERT OR IGNORE INTO local_row_owners SELECT ?, id, ?, ? FROM ${table}`)
        .run(table, claimant ?? userId, isCopied)
    }
    local.prepare('INSERT OR REPLACE INTO sync_state VALUES (?, ?, ?)').run(CLAIMED_BY, userId, Date.now())
  })
  settle.immediate()
}

/** For an account with a new database, which may have taken the place of a damaged one. */
export function awaitAllAgain(local: Database, userId: string): void {
  local.prepare('UPDATE local_row_owners SET is_copied = 0 WHERE user_id = ?').run(userId)
}

/** Those that wait for their account, the newest last. */
export function waitingRows(local: Database, userId: string, table: string): string[] {
  const waiting = local.prepare<[string, string], string>(
    `SELECT id FROM local_row_owners JOIN ${table} ON id = row_id
      WHERE table_name = ? AND user_id = ? AND is_copied = 0 ORDER BY created_at`,
  )
  return waiting.pluck().all(table, userId)
}

/** Answers what notes of a row that its account has it now. */
export function copyMarker(local: Database, table: string): (id: string) => void {
  const mark = local.prepare('UPDATE local_row_owners SET is_copied = 1 WHERE table_name = ? AND row_id = ?')
  return (id) => void mark.run(table, id)
}

/** Of the open database: the rows that an account took from the local mode. Their sound files are its too. */
export function rowsOfAccounts(database: Database, table: string): ReadonlySet<string> {
  if (!hasOwners(database)) return new Set()
  const copied = database.prepare<[string], string>(
    'SELECT row_id FROM local_row_owners WHERE table_name = ? AND is_copied = 1',
  )
  return new Set(copied.pluck().all(table))
}

function hasOwners(local: Database): boolean {
  return local.prepare("SELECT 1 FROM sqlite_master WHERE name = 'local_row_owners'").get() !== undefined
}
