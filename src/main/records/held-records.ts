import { join } from 'node:path'
import { app } from 'electron'
import { ErrorCode, wrapError } from '../../shared/errors.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { currentAccountScope } from '../data/account-scope.ts'
import { RefusedWrites } from '../data/refused-writes.ts'
import { freeSomeRoom, reserveRoom } from '../data/reserved-room.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'

/** A megabyte, for the words that still wait for room when the program ends. */
const LAST_PORTIONS = 4
const reservedRoomPath = () => join(app.getPath('userData'), 'reserved-room')

let refused: RefusedWrites | undefined

/**
 * Writes the record of what was just said, with the time of now. What the database refuses is told, and written once it
 * takes it.
 */
export function recordNowOrLater(sessionId: string, record: (createdAt: number) => HistoryEntry): HistoryEntry {
  const now = Date.now()
  try {
    const entry = record(now)
    reserveRoom(reservedRoomPath(), LAST_PORTIONS)
    return entry
  } catch (thrown) {
    const scope = currentAccountScope()
    refused ??= openRefused()
    refused.add(sessionId, () => {
      if (currentAccountScope() !== scope) return false
      record(now)
      safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
      return true
    })
    throw wrapError(thrown, ErrorCode.DBWriteFailed, 'Failed to save history').because('error.recordWaits')
  }
}

function openRefused(): RefusedWrites {
  const writes = new RefusedWrites()
  // There is no time for a later try.
  const writeNow = () => {
    while (writes.retry() && freeSomeRoom(reservedRoomPath()));
  }
  getShutdownRegistry().register({ name: 'held-records', dispose: writeNow })
  return writes
}
