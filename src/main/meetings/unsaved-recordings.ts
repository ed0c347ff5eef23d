import { isDatabaseOpen, onDatabaseStale } from '../data/database.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { findMeeting } from './meeting-records.ts'

const RETRY_INTERVAL_MS = 15_000

/** Recordings that the database refused, mostly for want of room on the disk: held until it takes them. */
export class UnsavedRecordings {
  readonly #saves = new Map<string, () => void>()
  #timer: NodeJS.Timeout | undefined

  constructor() {
    onDatabaseStale(() => this.retry())
  }

  add(meetingId: string, save: () => void): void {
    this.#saves.set(meetingId, save)
    this.#timer ??= setInterval(() => this.retry(), RETRY_INTERVAL_MS).unref()
  }

  retry(): void {
    for (const [meetingId, save] of this.#saves) {
      try {
        // Another account's database may be open by now.
        if (!isDatabaseOpen() || !findMeeting(meetingId)) continue
        save()
        this.#saves.delete(meetingId)
        safeSendToRenderer('app:dataChanged', { type: 'meeting-changed', sessionId: meetingId })
      } catch {
        // The reason was told when the recording ended.
      }
    }
    if (this.#saves.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }
}
