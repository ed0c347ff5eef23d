import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { deleteSyncState, getSyncState, setSyncState } from '../data/sync-state.ts'
import { CURSOR_OVERLAP_MS, isAfter, parseCursor, readPages, rewind, rowCursor } from './cursor.ts'
import type { RemotePageRequest, RemoteRow, SyncCursor } from './remote-port.ts'
import type { SyncRun } from './sync-run.ts'

interface Place extends SyncCursor {
  /** Where the reading that stopped here had begun. */
  from: SyncCursor | null
}

interface Reading extends Omit<RemotePageRequest, 'after' | 'userId'> {
  /** The name under which this database remembers how far it has read. */
  name: string
  lowestId: string
}

/**
 * Reads what is new in a remote table, page by page. A page counts as read once the caller asks for the next, so
 * that years of records arrive over a line that never lasts for all of them.
 */
export async function* readNews(run: SyncRun, { name, lowestId, ...request }: Reading): AsyncGenerator<RemoteRow[]> {
  const cursorKey = `cursor:${name}`
  const placeKey = `place:${name}`
  const { remote, userId, marks } = run.context
  const beganAt = performance.now()
  const mark = marks.get(name)
  const saved = parseCursor(getSyncState(cursorKey))
  const place = parsePlace(getSyncState(placeKey))
  let from = startOf(saved, place, lowestId)
  const after = mark?.isFinal && !place ? saved : from
  // Nothing may follow the place where the last reading stopped, and then that is how far this one has read.
  let newest = place && isAfter(place, saved) ? { ts: place.ts, id: place.id } : saved
  for await (const page of readPages(remote, { ...request, userId, after })) {
    run.checkpoint()
    yield page
    run.checkpoint()
    from ??= rowCursor(page[0], request.cursorColumn)
    for (const row of page) {
      const cursor = rowCursor(row, request.cursorColumn)
      if (cursor && isAfter(cursor, newest)) newest = cursor
    }
    const last = rowCursor(page.at(-1), request.cursorColumn)
    if (last) setSyncState(placeKey, JSON.stringify({ ...last, from } satisfies Place))
  }
  run.checkpoint()
  if (newest && newest !== saved) setSyncState(cursorKey, JSON.stringify(newest))
  deleteSyncState(placeKey)
  if (!newest) return
  if (!mark || place || newest !== saved) marks.set(name, { since: performance.now(), isFinal: false })
  else if (beganAt - mark.since > CURSOR_OVERLAP_MS) mark.isFinal = true
}

/**
 * A little before the place where the last reading stopped. Thousands of rows may have been written within that
 * little, and then it goes on exactly there, or a bad line would never let it past them.
 */
function startOf(saved: SyncCursor | null, place: Place | null, lowestId: string): SyncCursor | null {
  if (!place) return rewind(saved, lowestId)
  const before = rewind(place, lowestId)
  return before && place.from && isAfter(before, place.from) ? before : { ts: place.ts, id: place.id }
}

function parsePlace(text: string | null): Place | null {
  const cursor = parseCursor(text)
  const value = parseJsonOrNull(text)
  return cursor && isRecord(value) ? { ...cursor, from: parseCursor(JSON.stringify(value.from)) } : null
}
