import { causeOf } from '../../shared/errors.ts'
import { getCurrentUserId, LOCAL_USER_ID, openForUser } from '../data/database.ts'
import { importLocalModeData } from '../data/local-mode-import.ts'
import { getLogger } from '../system/logger.ts'
import { stopActiveCapture } from './running-captures.ts'

const log = getLogger('CloudSyncService')

/** While rows from before the sign-in are copied. */
const SHOW_EVERY_MS = 1000

/** Opens the database of whoever uses the program. */
export class DatabaseSwitch {
  /** Whose changes are queued though no session is held: of the open account, until its session is restored. */
  offlineUserId: string | null = null
  readonly #onReplaced: () => void

  /** The callback hears when what the windows show is another account's. */
  constructor(onReplaced: () => void) {
    this.#onReplaced = onReplaced
  }

  async switchTo(userId: string, tag: string): Promise<void> {
    const current = getCurrentUserId()
    if (current && current !== userId) await stopActiveCapture(tag)
    const before = this.offlineUserId
    // Already while it opens: whatever was interrupted in this account is ended and queued then.
    this.offlineUserId = userId === LOCAL_USER_ID ? null : userId
    if (current === userId) return
    try {
      const { dbPath, created } = openForUser(userId)
      log.info(`[${tag}] DB opened for ${userId}: ${dbPath} (created=${created})`)
    } catch (thrown) {
      this.offlineUserId = before
      throw thrown
    }
    this.#onReplaced()
  }

  async returnToLocal(tag: string): Promise<void> {
    try {
      await this.switchTo(LOCAL_USER_ID, tag)
    } catch (thrown) {
      log.error(`[${tag}] Local DB reopen failed: ${causeOf(thrown)}`)
    }
  }

  async importLocalRows(tag: string): Promise<void> {
    // Whoever has just signed in must not wait for years of records to see the first.
    const showing = setInterval(this.#onReplaced, SHOW_EVERY_MS).unref()
    try {
      if (await importLocalModeData()) this.#onReplaced()
    } catch (thrown) {
      log.warn(`[${tag}] Local-mode import failed: ${causeOf(thrown)}`)
    } finally {
      clearInterval(showing)
    }
  }
}
