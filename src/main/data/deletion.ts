import { isDiskFull } from './damage.ts'
import { getDatabase } from './database.ts'

/**
 * Deletes in one transaction. On a full disk even that needs room: `makeRoom` then removes files that are to go
 * with the deleted rows anyway, and the deletion is done again.
 */
export function deleteTogether<Answer>(work: () => Answer, makeRoom: () => void): Answer {
  const database = getDatabase()
  const { inTransaction, name } = database.$client
  try {
    return database.transaction(work)
  } catch (thrown) {
    // What surrounds it would have to be done again as well.
    if (inTransaction || !isDiskFull(thrown, name)) throw thrown
    makeRoom()
    return database.transaction(work)
  }
}
