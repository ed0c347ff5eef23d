import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import type { RemotePageRequest, RemoteRow, SyncCursor, SyncRemote } from './remote-port.ts'

export const MIN_UUID = '00000000-0000-0000-0000-000000000000'
export const MIN_SERIAL = '0'

/** The server stamps a row when its transaction starts, so that one committed late is older than rows already read. */
export const CURSOR_OVERLAP_MS = 60_000

export function parseCursor(text: string | null): SyncCursor | null {
  const value = parseJsonOrNull(text)
  return isRecord(value) && typeof value.ts === 'string' && typeof value.id === 'string'
    ? { ts: value.ts, id: value.id }
    : null
}

export function rowCursor(row: RemoteRow | undefined, column: string): SyncCursor | null {
  const ts = row?.[column]
  const id = row?.id
  return typeof ts === 'string' && (typeof id === 'string' || typeof id === 'number') ? { ts, id: String(id) } : null
}

/** Where the next reading starts. */
export function rewind(cursor: SyncCursor | null, lowestId: string): SyncCursor | null {
  const time = cursor ? Date.parse(cursor.ts) : Number.NaN
  return Number.isNaN(time) ? null : { ts: new Date(Math.max(0, time - CURSOR_OVERLAP_MS)).toISOString(), id: lowestId }
}

/** In the order in which the server pages. */
export function isAfter(cursor: SyncCursor, newest: SyncCursor | null): boolean {
  if (!newest) return true
  if (remoteTimeAfter(cursor.ts, newest.ts)) return true
  if (remoteTimeAfter(newest.ts, cursor.ts)) return false
  if (cursor.ts !== newest.ts) return cursor.ts > newest.ts
  return compareIds(cursor.id, newest.id) > 0
}

/** Within one millisecond the finer digits decide. A text that is no time is after nothing. */
export function remoteTimeAfter(one: string, other: string): boolean {
  const times = [Date.parse(one), Date.parse(other)] as const
  if (times.some(Number.isNaN)) return false
  return times[0] === times[1] ? one > other : times[0] > times[1]
}

function compareIds(one: string, other: string): number {
  const areSerials = [one, other].every((id) => /^\d+$/.test(id))
  if (areSerials) return Number(BigInt(one) - BigInt(other))
  if (one === other) return 0
  return one > other ? 1 : -1
}

/**
 * Every page up to an empty one: the server may answer fewer rows than asked for, so that a short page
 * says nothing about the end.
 */
export async function* readPages(
  remote: Pick<SyncRemote, 'fetchPage'>,
  request: Omit<RemotePageRequest, 'after'> & { after?: SyncCursor | null },
): AsyncGenerator<RemoteRow[]> {
  let after = request.after ?? null
  do {
    const rows = await remote.fetchPage({ ...request, after })
    if (rows.length === 0) return
    yield rows
    after = rowCursor(rows.at(-1), request.cursorColumn)
  } while (after)
}
