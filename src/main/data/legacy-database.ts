import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { fileTimestamp, renameDatabase } from './set-aside.ts'

const log = getLogger('database')

/** Puts the one database of early versions aside. It is never opened again, but its log belongs to it. */
export function archiveLegacyDatabase(): void {
  const legacy = join(app.getPath('userData'), 'vyra-zared.db')
  if (!existsSync(legacy)) return
  const archive = join(app.getPath('userData'), `vyra-zared.legacy-${fileTimestamp()}.db`)
  try {
    renameDatabase(legacy, archive)
    log.info(`Legacy DB archived: ${legacy} -> ${archive}`)
  } catch (thrown) {
    log.warn(`Legacy DB archive failed (leaving in place): ${causeOf(thrown)}`)
  }
}
