import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Recorded speech is too large for the project: it lies in "shared/speech" beside it, or beside a folder around it. */
export function findRecordings(part: string): string | undefined {
  for (let folder = join(import.meta.dirname, '../..'); folder !== dirname(folder); folder = dirname(folder)) {
    const found = join(dirname(folder), 'shared/speech', part)
    if (existsSync(found)) return found
  }
}
