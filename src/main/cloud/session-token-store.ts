import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { app, safeStorage } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'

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
    const stored = readFileSync(path())
    // Some desktops ask for the keyring's password then, which whoever never signed in needn't know.
    return safeStorage.isEncryptionAvailable() ? decodeSessionRecord(safeStorage.decryptString(stored)) : null
  } catch (thrown) {
    // The file stays: the login's key store may answer again at the next start.
    if ((thrown as NodeJS.ErrnoException).code !== 'ENOENT') log.warn(`Token load failed: ${causeOf(thrown)}`)
    return null
  }
}

export function saveSessionRecord(record: SessionRecord): void {
  if (!record.refreshToken || !safeStorage.isEncryptionAvailable()) return
  try {
    writeFileAtomically(path(), safeStorage.encryptString(encodeSessionRecord(record)))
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

function encodeSessionRecord({ refreshToken, userId }: SessionRecord): string {
  return userId ? JSON.stringify({ v: 1, rt: refreshToken, uid: userId }) : refreshToken
}

/** Early versions wrote the bare token, which never begins with a brace. */
function decodeSessionRecord(text: string): SessionRecord | null {
  const trimmed = text.trim()
  if (!trimmed.startsWith('{')) return trimmed ? { refreshToken: trimmed, userId: null } : null
  const value = parseJsonOrNull(trimmed)
  if (!isRecord(value) || typeof value.rt !== 'string' || !value.rt) return null
  return { refreshToken: value.rt, userId: typeof value.uid === 'string' && value.uid ? value.uid : null }
}
