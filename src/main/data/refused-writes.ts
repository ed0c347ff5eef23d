import { join } from 'node:path'
import { app } from 'electron'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { isDatabaseOpen, onDatabaseStale } from './database.ts'
import { freeSomeRoom, reserveRoom } from './reserved-room.ts'

/** A megabyte, for the words that still wait for room when the program ends. */
const LAST_PORTIONS = 4
const lastRoomPath = () => join(app.getPath('userData'), 'reserved-room')

/** Whenever something was stored, so that there is some when the disk is full. */
export const reserveLastRoom = () => reserveRoom(lastRoomPath(), LAST_PORTIONS)

const RETRY_INTERVAL_MS = 15_000

/** What the database refused, mostly for want of room on the disk: held until it takes it. */
export class RefusedWrites {
  readonly #writes = new Map<string, () => boolean>()
  #timer: NodeJS.Timeout | undefined
  #isRegistered = false

  constructor() {
    onDatabaseStale(() => this.retry())
  }

  /** The write answers false where the open database, which may be another account's by then, isn't its own. */
  add(id: string, write: () => boolean): void {
    this.#endWithProgram()
    this.#writes.set(id, write)
    this.#timer ??= setInterval(() => this.retry(), RETRY_INTERVAL_MS).unref()
  }

  /** There is no time for a later try, and some room was kept for this one. */
  #endWithProgram(): void {
    if (this.#isRegistered) return
    this.#isRegistered = true
    const dispose = () => {
      while (this.retry() && freeSomeRoom(lastRoomPath()));
    }
    getShutdownRegistry().register({ name: 'refused-writes', dispose })
  }

  /** Whether some still wait. */
  retry(): boolean {
    for (const [id, write] of this.#writes) {
      try {
        if (isDatabaseOpen() && write()) this.#writes.delete(id)
      } catch {
        // The reason was told when it was refused first.
      }
    }
    if (this.#writes.size > 0) return true
    clearInterval(this.#timer)
    this.#timer = undefined
    return false
  }
}
