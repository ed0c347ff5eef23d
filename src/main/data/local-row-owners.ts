import type Connection from 'better-sqlite3'

type Database = Connection.Database

/** In the local mode's database: the account that took its first rows. */
export const CLAIMED_BY = 'claimedBy'
/** In the local mode's database: the account that was used last, whose user made the rows that follow. */
const LAST_ACCOUNT = 'lastAccount'

/**
 * Says of each row of the local mode to which account it belongs: the first one that came, and later whichever was
 * signed in before the row was made. Rows that wait for their account are copied when it comes back.
 */
export class LocalRowOwners {
  readonly #local: Database

  constructor(local: Database) {
    this.#local = local
  }

  /** Settles whose the new rows are, and that those to come are this account's. Answers whether it is the first. */
  enter(userId: string, tables: readonly string[]): boolean {
    return this.#local.transaction(() => this.#enter(userId, tables)).immediate()
  }

  /** For a first copy of which nothing arrived: another account may be the first. */
  leave(): void {
    this.#local.exec(`DELETE FROM local_row_owners;
      DELETE FROM sync_state WHERE key IN ('${CLAIMED_BY}', '${LAST_ACCOUNT}')`)
  }

  markCopied(userId: string, table: string): void {
    this.#local
      .prepare('UPDATE local_row_owners SET is_copied = 1 WHERE user_id = ? AND table_name = ? AND is_copied = 0')
      .run(userId, table)
  }

  #enter(userId: string, tables: readonly string[]): boolean {
    const isNew = !hasOwners(this.#local)
    this.#local.exec(`CREATE TABLE IF NOT EXISTS sync_state
        (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL);
      CREATE TABLE IF NOT EXISTS local_row_owners
        (table_name TEXT NOT NULL, row_id TEXT NOT NULL, user_id TEXT NOT NULL, is_copied INTEGER NOT NULL,
        PRIMARY KEY (table_name, row_id)) WITHOUT ROWID`)
    const claim = this.#read(CLAIMED_BY)
    const owner = this.#read(LAST_ACCOUNT)?.value ?? claim?.value ?? userId
    // Earlier versions noted no more than when the rows that there were had been taken.
    const takenUntil = isNew && claim ? claim.updated_at : -1
    for (const table of tables) {
      this.#local
        .prepare(`INSERT INTO local_row_owners (table_name, row_id, user_id, is_copied)
          SELECT ?, id, ?, created_at <= ? FROM ${table}
          WHERE id NOT IN (SELECT row_id FROM local_row_owners WHERE table_name = ?)`)
        .run(table, owner, takenUntil, table)
    }
    if (!claim) this.#write(CLAIMED_BY, userId)
    this.#write(LAST_ACCOUNT, userId)
    return !claim
  }

  #read(key: string) {
    return this.#local
      .prepare<[string], { value: string; updated_at: number }>(
        'SELECT value, updated_at FROM sync_state WHERE key = ?',
      )
      .get(key)
  }

  #write(key: string, value: string): void {
    this.#local
      .prepare('INSERT OR REPLACE INTO sync_state (key, value, updated_at) VALUES (?, ?, ?)')
      .run(key, value, Date.now())
  }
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
