import { remoteTimeAfter } from './cursor.ts'

/** The server keeps deletion records a little longer than this. */
const RETENTION_MS = 173 * 24 * 60 * 60 * 1000

export interface TombstoneReference {
  id: string
  deletedAt: string | null
}

/** Whether the row was written again after its deletion. */
export function isRestoredAfter(updatedAt: unknown, deletedAt: string | null | undefined): boolean {
  return Boolean(deletedAt) && typeof updatedAt === 'string' && remoteTimeAfter(updatedAt, deletedAt ?? '')
}

export function earliestDeletedAt(references: readonly TombstoneReference[]): string | null {
  const times = references.flatMap(({ deletedAt }) => deletedAt ?? [])
  return times.reduce<string | null>((least, time) => (least && !remoteTimeAfter(least, time) ? least : time), null)
}

/** Whether deletions may have been forgotten since this device last read them, or its clock was years off then. */
export function tombstoneWindowExpired(lastReadAt: number | null, now: number): boolean {
  return lastReadAt !== null && Math.abs(now - lastReadAt) > RETENTION_MS
}
