import { setTimeout as pause } from 'node:timers/promises'
import { causeOf, reasonOf } from '../../shared/errors.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { loadSessionRecord } from '../cloud/session-token-store.ts'
import { LOCAL_USER_ID, openForUser, openLocal, prepareForUser } from '../data/database.ts'
import { getLogger } from '../system/logger.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { tellAtStart } from './start-notice.ts'

const LOCK_PATIENCE_MS = 50
const NEXT_TRY_MS = 500
const TELL_AFTER_MS = 1500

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
  await prepareDatabase(ports)
  const { created, dbPath, accountUserId } = await onceUnlocked(() => openStartupDatabase(ports))
  log.info(`[bootstrap] ${accountUserId ? 'account' : 'local'} database opened: ${dbPath} (created=${String(created)})`)
}

/** An early version's records take a while. The window can be used meanwhile, and says what it waits for. */
async function prepareDatabase({ storedAccountUserId }: StartupDatabasePorts): Promise<void> {
  let userId: string | null = null
  try {
    userId = storedAccountUserId()
  } catch {
    // The opening tells of it.
  }
  let stopTelling = () => {}
  await prepareForUser(userId ?? LOCAL_USER_ID, () => {
    stopTelling = tellOfWait('shell.dataUpdate', 'shell.dataUpdateDetail')
  }).finally(() => stopTelling())
}

/** Answers what ends it. */
function tellOfWait(message: TextKey, detail: TextKey): () => void {
  const over = new AbortController()
  const telling = setTimeout(() => {
    const t = getPopupTranslator()
    tellAtStart(t(message), t(detail), over.signal)
  }, TELL_AFTER_MS)
  return () => {
    clearTimeout(telling)
    over.abort()
  }
}

/** A backup or a virus scanner may hold it for long. The window can be used meanwhile, and says what it waits for. */
async function onceUnlocked<Opened>(open: () => Opened): Promise<Opened> {
  const stopTelling = tellOfWait('error.dataBusy', 'shell.dataBusyDetail')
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
    stopTelling()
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
