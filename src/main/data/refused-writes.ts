import { isDatabaseOpen, onDatabaseStale } from './database.ts'

const RETRY_INTERVAL_MS = 15_000

/** What the database refused, mostly for want of room on the disk: held until it takes it. */
export class RefusedWrites {
  readonly #writes = new Map<string, () => boolean>()
  #timer: NodeJS.Timeout | undefined

  constructor() {
    onDatabaseStale(() => this.retry())
  }

  /** The write answers false where the open database, which may be another account's by then, isn't its own. */
  add(id: string, write: () => boolean): void {
    this.#writes.set(id, write)
    this.#timer ??= setInterval(() => this.retry(), RETRY_INTERVAL_MS).unref()
  }

  retry(): void {
    for (const [id, write] of this.#writes) {
      try {
        if (isDatabaseOpen() && write()) this.#writes.delete(id)
      } catch {
        // The reason was told when it was refused first.
      }
    }
    if (this.#writes.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }
}
