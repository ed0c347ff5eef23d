import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('database')

/** The main file comes last: until it has moved, the next open finds it and tries again. */
const SUFFIXES = ['-wal', '-shm', '']

/** Puts the one database of early versions aside. It is never opened again, but its log belongs to it. */
export function archiveLegacyDatabase(): void {
  const legacy = join(app.getPath('userData'), 'vyra-zared.db')
  if (!existsSync(legacy)) return
  const stamp = new Date().toISOString().replace(/[:.]/g, '-').replace('T', '_').replace('Z', '')
  const archive = join(app.getPath('userData'), `vyra-zared.legacy-${stamp}.db`)
  const moved: string[] = []
  try {
    for (const suffix of SUFFIXES) {
      if (!existsSync(legacy + suffix)) continue
      renameSync(legacy + suffix, archive + suffix)
      moved.push(suffix)
    }
    log.info(`Legacy DB archived: ${legacy} -> ${archive}`)
  } catch (thrown) {
    moveBack(moved)
    log.warn(`Legacy DB archive failed (leaving in place): ${causeOf(thrown)}`)
  }

  function moveBack(suffixes: string[]) {
    try {
      for (const suffix of suffixes) renameSync(archive + suffix, legacy + suffix)
    } catch (thrown) {
      log.warn(`Legacy DB log could not be moved back: ${causeOf(thrown)}`)
    }
  }
}
