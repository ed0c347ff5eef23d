import { causeOf } from '../../shared/errors.ts'
import { loadSessionRecord } from '../cloud/session-token-store.ts'
import { openForUser, openLocal } from '../data/database.ts'
import { getLogger } from '../system/logger.ts'

interface OpenedDatabase {
  created: boolean
  dbPath: string
}

interface StartupDatabasePorts {
  storedAccountUserId(): string | null
  openForUser(userId: string): OpenedDatabase
  openLocal(): OpenedDatabase
  warn(text: string): void
}

export function openDatabase(): void {
  const log = getLogger('bootstrap')
  const ports: StartupDatabasePorts = {
    storedAccountUserId: () => loadSessionRecord()?.userId ?? null,
    openForUser,
    openLocal,
    warn: (text) => log.warn(`[bootstrap] ${text}`),
  }
  const { created, dbPath, accountUserId } = openStartupDatabase(ports)
  log.info(`[bootstrap] ${accountUserId ? 'account' : 'local'} database opened: ${dbPath} (created=${String(created)})`)
}

/**
 * The account's database is open before its session is restored, so that nothing recorded meanwhile,
 * or offline, ends up in the local one.
 */
export function openStartupDatabase(ports: StartupDatabasePorts): OpenedDatabase & { accountUserId?: string } {
  let accountUserId: string | null = null
  try {
    accountUserId = ports.storedAccountUserId()
  } catch (thrown) {
    ports.warn(`Stored account lookup failed: ${causeOf(thrown)}`)
  }
  if (accountUserId) {
    try {
      return { ...ports.openForUser(accountUserId), accountUserId }
    } catch (thrown) {
      ports.warn(`Account DB open failed at startup — falling back to local mode: ${causeOf(thrown)}`)
    }
  }
  return ports.openLocal()
}
