import { chmodSync, mkdirSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from './logger.ts'

/**
 * Recordings, texts and the log are their owner's alone. Elsewhere than on Windows, whose user folders
 * are closed anyway, a new folder lets every user of the machine read.
 */
export function closeDataFolder(folder: string): void {
  if (process.platform === 'win32') return
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch (thrown) {
    getLogger('DataFolder').warn(`Other users may be able to read the data folder: ${causeOf(thrown)}`)
  }
}
