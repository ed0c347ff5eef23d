import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { CURSOR_OVERLAP_MS, isAfter, parseCursor, readPages, rewind, rowCursor } from './cursor.ts'
import type { RemotePageRequest, RemoteRow } from './remote-port.ts'
import type { SyncRun } from './sync-run.ts'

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
  const { remote, userId, marks } = run.context
  const beganAt = performance.now()
  const saved = parseCursor(getSyncState(cursorKey))
  const after = marks.get(name)?.isFinal ? saved : rewind(saved, lowestId)
  let newest = saved
  for await (const page of readPages(remote, { ...request, userId, after })) {
    run.checkpoint()
    yield page
    run.checkpoint()
    const last = rowCursor(page.at(-1), request.cursorColumn)
    if (!last || !isAfter(last, newest)) continue
    newest = last
    setSyncState(cursorKey, JSON.stringify(newest))
    marks.set(name, { since: performance.now(), isFinal: false })
  }
  run.checkpoint()
  const mark = marks.get(name)
  if (!mark) marks.set(name, { since: performance.now(), isFinal: false })
  else if (beganAt - mark.since > CURSOR_OVERLAP_MS) mark.isFinal = true
}
