import { existsSync, mkdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** The words of a long day, their search index and the database's log of both. */
const RESERVED_BYTES = 8 * 1024 * 1024

/** On a disk with less there is nothing to take away from the others. */
const LEAST_FREE_BYTES = 5 * RESERVED_BYTES

/** Takes a piece of the disk, so that something can still be stored when others have filled the rest. */
export function reserveRoom(path: string): void {
  try {
    if (existsSync(path)) return
    mkdirSync(dirname(path), { recursive: true })
    const { bavail, bsize } = statfsSync(dirname(path))
    if (bavail * bsize < LEAST_FREE_BYTES) return
    // Not zeros: some disks only note how many there are.
    writeFileSync(path, Buffer.alloc(RESERVED_BYTES, 'room'))
  } catch {
    freeRoom(path)
  }
}

export function freeRoom(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // Whoever needs the room says so when there is none.
  }
}
