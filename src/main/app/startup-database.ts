import { causeOf } from '../../shared/errors.ts'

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
