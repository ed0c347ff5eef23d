import type { InsertionSpan } from '../../shared/typing/text/typed-delta.ts'
import { steadyNow } from '../system/steady-clock.ts'

const LIFETIME_MS = 10_000

interface Announcement {
  text: string
  /** Takes the place of what the user typed, and is what they meant. */
  isMend: boolean
  expiresAt: number
}

/** Texts that the program is about to write itself, so that they aren't taken for the user's typing. */
export class ExpectedInserts {
  #waiting: Announcement[] = []

  /** Answers how to take it back when nothing was inserted. */
  announce(text: string, { isMend = false } = {}): () => void {
    const announcement = { text: text.trim(), isMend, expiresAt: steadyNow() + LIFETIME_MS }
    if (!announcement.text) return () => {}
    this.#dropExpired()
    // A correction announces its text by itself, before the keys are sent.
    const isSame = (other: Announcement) => other.text === announcement.text
    announcement.isMend ||= this.#waiting.some((other) => isSame(other) && other.isMend)
    this.#waiting = [...this.#waiting.filter((other) => !isSame(other)), announcement]
    return () => {
      this.#waiting = this.#waiting.filter((other) => !isSame(other))
    }
  }

  get isWaiting(): boolean {
    this.#dropExpired()
    return this.#waiting.length > 0
  }

  #dropExpired(): void {
    const now = steadyNow()
    this.#waiting = this.#waiting.filter(({ expiresAt }) => expiresAt > now)
  }

  isIn(text: string): boolean {
    return this.isWaiting && this.#waiting.some((announcement) => text.includes(announcement.text))
  }

  /** What is left of an insertion when the announced text is taken out of it: all, where that is what the user meant. */
  cutFrom(inserted: string, previous: string, next: string, span: InsertionSpan): string {
    this.#dropExpired()
    if (!inserted.trim()) return inserted
    for (const announcement of this.#waiting) {
      const left = within(inserted, announcement.text) ?? across(announcement.text, previous, next, span)
      if (left !== null) {
        this.#remove(announcement)
        return announcement.isMend ? inserted : left
      }
      if (announcement.text.startsWith(inserted.trim())) {
        // It is being typed key by key; the rest follows.
        announcement.text = announcement.text.slice(inserted.trim().length).trim()
        if (!announcement.text) this.#remove(announcement)
        return announcement.isMend ? inserted : ''
      }
    }
    return inserted
  }

  #remove(announcement: Announcement): void {
    this.#waiting = this.#waiting.filter((other) => other !== announcement)
  }
}

function within(inserted: string, text: string): string | null {
  const at = inserted.indexOf(text)
  return at < 0 ? null : `${inserted.slice(0, at)} ${inserted.slice(at + text.length)}`.trim()
}

/** Where a repeated character stands beside it, a comparison puts the edges of an insertion elsewhere. */
function across(text: string, previous: string, next: string, span: InsertionSpan): string | null {
  if (span.start === span.end) return null
  let at = next.indexOf(text, Math.max(0, span.start - text.length))
  for (; at >= 0 && at < span.end; at = next.indexOf(text, at + 1)) {
    const end = at + text.length
    if (end <= span.start || (at < span.start && previous.startsWith(text, at))) continue
    const before = next.slice(span.start, Math.max(span.start, at))
    const after = next.slice(Math.min(span.end, end), span.end)
    return `${before} ${after}`.trim()
  }
  return null
}
