import { mkdirSync, readdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** The words of a long day, their search index and the database's log of both. */
const PORTIONS = 32
/** Given back one by one: whoever filled the disk takes what is left of each at once. */
const PORTION_BYTES = 256 * 1024
/** On a disk with less there is nothing to take away from the others. */
const LEAST_FREE_BYTES = 5 * PORTIONS * PORTION_BYTES

/** Takes a piece of the disk, so that something can still be stored when others have filled the rest. */
export function reserveRoom(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true })
    if (readdirSync(folder).length === PORTIONS) return
    const { bavail, bsize } = statfsSync(folder)
    if (bavail * bsize < LEAST_FREE_BYTES) return
    // Not zeros: some disks only note how many there are.
    const content = Buffer.alloc(PORTION_BYTES, 'room')
    for (let portion = 0; portion < PORTIONS; portion++) writeFileSync(join(folder, String(portion)), content)
  } catch {
    freeRoom(folder)
  }
}

/** Answers whether there was some left. */
export function freeSomeRoom(folder: string): boolean {
  try {
    const [portion] = readdirSync(folder)
    if (portion === undefined) return false
    rmSync(join(folder, portion))
    return true
  } catch {
    return false
  }
}

function freeRoom(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {
    // Whoever needs the room says so when there is none.
  }
}
