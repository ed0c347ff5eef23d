import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { app, safeStorage } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { parseJson } from './cursor.ts'

const log = getLogger('CloudSyncService')

/** What outlives the program of a session. */
export interface SessionRecord {
  refreshToken: string
  userId: string | null
}

const path = () => join(app.getPath('userData'), 'cloud-sync.token')

/** Encrypted for the user's login or not at all; without encryption a session ends with the program. */
export function loadSessionRecord(): SessionRecord | null {
  try {
    return safeStorage.isEncryptionAvailable() ? decode(safeStorage.decryptString(readFileSync(path()))) : null
  } catch (thrown) {
    // The file stays: the login's key store may answer again at the next start.
    if ((thrown as NodeJS.ErrnoException).code !== 'ENOENT') log.warn(`Token load failed: ${causeOf(thrown)}`)
    return null
  }
}

export function saveSessionRecord({ refreshToken, userId }: SessionRecord): void {
  if (!refreshToken || !safeStorage.isEncryptionAvailable()) return
  try {
    const text = userId ? JSON.stringify({ v: 1, rt: refreshToken, uid: userId }) : refreshToken
    writeFileAtomically(path(), safeStorage.encryptString(text))
  } catch (thrown) {
    log.warn(`Token save failed: ${causeOf(thrown)}`)
  }
}

export function clearSessionRecord(): void {
  try {
    rmSync(path(), { force: true })
  } catch {
    // The server refuses the token by then.
  }
}

/** Early versions wrote the bare token, which never begins with a brace. */
function decode(text: string): SessionRecord | null {
  const trimmed = text.trim()
  if (!trimmed.startsWith('{')) return trimmed ? { refreshToken: trimmed, userId: null } : null
  const value = parseJson(trimmed)
  if (!isRecord(value) || typeof value.rt !== 'string' || !value.rt) return null
  return { refreshToken: value.rt, userId: typeof value.uid === 'string' && value.uid ? value.uid : null }
}
