import { existsSync, renameSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { whileBusy } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('database')

/** The main file comes last: until it has moved, the next open finds it and tries again. */
const SUFFIXES = ['-wal', '-shm', '']

/** For the names of files that are no longer in use. */
export function fileTimestamp(): string {
  return new Date().toISOString().replace(/[:.]/g, '-').replace('T', '_').replace('Z', '')
}

/** Renames a closed database with its side files, or leaves all of them where they are and throws. */
export function renameDatabase(from: string, to: string): void {
  const moved: string[] = []
  try {
    for (const suffix of SUFFIXES) {
      if (!existsSync(from + suffix)) continue
      whileBusy(() => renameSync(from + suffix, to + suffix))
      moved.push(suffix)
    }
  } catch (thrown) {
    try {
      for (const suffix of moved) whileBusy(() => renameSync(to + suffix, from + suffix))
    } catch (failure) {
      log.warn(`A database's log could not be moved back: ${causeOf(failure)}`)
    }
    throw thrown
  }
}
