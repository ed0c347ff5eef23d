import { ErrorCode, wrapError } from '../../shared/errors.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { currentAccountScope } from '../data/account-scope.ts'
import { RefusedWrites } from '../data/refused-writes.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'

let refused: RefusedWrites | undefined

/**
 * Writes the record of what was just said, with the time of now. What the database refuses is told, and written once it
 * takes it.
 */
export function recordNowOrLater(sessionId: string, record: (createdAt: number) => HistoryEntry): HistoryEntry {
  const now = Date.now()
  try {
    return record(now)
  } catch (thrown) {
    const scope = currentAccountScope()
    refused ??= new RefusedWrites()
    refused.add(sessionId, () => {
      if (currentAccountScope() !== scope) return false
      record(now)
      safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
      return true
    })
    throw wrapError(thrown, ErrorCode.DBWriteFailed, 'Failed to save history').because('error.recordWaits')
  }
}
