import { setTimeout as pause } from 'node:timers/promises'
import { causeOf, reasonOf } from '../../shared/errors.ts'
import { loadSessionRecord } from '../cloud/session-token-store.ts'
import { openForUser, openLocal } from '../data/database.ts'
import { getLogger } from '../system/logger.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { tellAtStart } from './start-notice.ts'

const LOCK_PATIENCE_MS = 50
const NEXT_TRY_MS = 500
const TELL_OF_LOCK_AFTER_MS = 1500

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

export async function openDatabase(): Promise<void> {
  const log = getLogger('bootstrap')
  const ports: StartupDatabasePorts = {
    storedAccountUserId: () => loadSessionRecord()?.userId ?? null,
    openForUser: (userId) => openForUser(userId, LOCK_PATIENCE_MS),
    openLocal: () => openLocal(LOCK_PATIENCE_MS),
    warn: (text) => log.warn(`[bootstrap] ${text}`),
  }
  const { created, dbPath, accountUserId } = await onceUnlocked(() => openStartupDatabase(ports))
  log.info(`[bootstrap] ${accountUserId ? 'account' : 'local'} database opened: ${dbPath} (created=${String(created)})`)
}

/** A backup or a virus scanner may hold it for long. The window can be used meanwhile, and says what it waits for. */
async function onceUnlocked<Opened>(open: () => Opened): Promise<Opened> {
  const unlocked = new AbortController()
  const telling = setTimeout(() => {
    const t = getPopupTranslator()
    tellAtStart(t('error.dataBusy'), t('shell.dataBusyDetail'), unlocked.signal)
  }, TELL_OF_LOCK_AFTER_MS)
  try {
    for (;;) {
      try {
        return open()
      } catch (thrown) {
        if (!isLocked(thrown)) throw thrown
      }
      await pause(NEXT_TRY_MS)
    }
  } finally {
    clearTimeout(telling)
    unlocked.abort()
  }
}

const isLocked = (thrown: unknown) => reasonOf(thrown)?.key === 'error.dataBusy'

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
      if (isLocked(thrown)) throw thrown
      ports.warn(`Account DB open failed at startup — falling back to local mode: ${causeOf(thrown)}`)
    }
  }
  return ports.openLocal()
}
