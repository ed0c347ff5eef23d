/*
 * Exchanges dictionary terms with the server and settles the case where one word stands under two
 * ids. A row that comes in first pushes out local terms with its word and category. A term the
 * server refuses as a duplicate normally gives way to the server's own, which is stored here and
 * topped up with what the local one knew better. Both paths remove the loser through `giveUp`,
 * which keeps table and outbox in step.
 */
import { and, eq, ne } from 'drizzle-orm'
import { DICTIONARY_CATEGORIES } from '../../../shared/dictionary/types.ts'
import { getDatabase } from '../../data/database.ts'
import { dictionary } from '../../data/tables.ts'
import { invalidateTranscriptGlossary } from '../../dictionary/transcript-glossary-service.ts'
import { deferRow } from '../deferred-rows.ts'
import { dropEntry, enqueueChange, pendingOp } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent, type SyncRemoteError } from '../sync-errors.ts'
import type { PushOutcome, SyncContext, TableAdapter } from '../sync-types.ts'
import { beginning, choice, count, moment, requiredText, text } from './columns.ts'
import { deleteRow, hasRow, listVersions, putRow, readRows } from './local-rows.ts'
import { receiveRow } from './receive-row.ts'
import { deleteRemote, outcomeOf, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'
import { isUuid, str } from './values.ts'

const ALREADY_THERE = '23505'

type Term = typeof dictionary.$inferSelect

const rows = syncedRows<Term>(
  'dictionary',
  {
    word: requiredText('word'),
    pronunciation: text('pronunciation'),
    category: choice('category', DICTIONARY_CATEGORIES, 'user'),
    usageCount: count('usage_count'),
    lastUsedAt: moment('last_used_at'),
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(dictionary, ids),
)

export const dictionaryAdapter: TableAdapter = {
  entity: 'dictionary',
  rows,
  listLocalVersions: () => listVersions(dictionary),
  hasLocal: (id) => hasRow(dictionary, id),
  push: sendTerms,
  pushDeletes: (context, ids) => deleteRemote(context, 'dictionary', ids),
  applyRemote(row) {
    const isNews = receiveRow(rows, row, {
      put(values, stored) {
        // Has to come before the write, so that the table does not hold the word twice in one
        // category. Fields the row does not bring are taken from the stored term.
        makeRoomFor({ ...stored, ...values })
        putRow(dictionary, values, stored)
      },
    })
    if (isNews) invalidateTranscriptGlossary()
    return isNews
  },
  deleteLocal(id) {
    invalidateTranscriptGlossary()
    return deleteRow(dictionary, id)
  },
}

async function sendTerms(context: SyncContext, ids: readonly string[]): Promise<PushOutcome[]> {
  const outcomes = await sendRows(context, rows, ids)
  for (const outcome of outcomes) {
    if (outcome.error?.code === ALREADY_THERE)
      outcome.error = await adoptRemoteDictionaryRow(context, outcome.id, outcome.error)
  }
  return outcomes
}

async function sendTerm(context: SyncContext, id: string): Promise<SyncRemoteError | null> {
  // Goes past `sendTerms` on purpose: a second refusal is returned as it is and does not start
  // another adoption.
  const [outcome] = await sendRows(context, rows, [id])
  return outcome?.error ?? null
}

function makeRoomFor({ id, word = '', category = 'user' }: Partial<Term> & { id: string }): void {
  // The term's own id is left out, or an update would delete the very row it is about to change.
  const isTwin = and(eq(dictionary.word, word), eq(dictionary.category, category), ne(dictionary.id, id))
  for (const twin of getDatabase().select({ id: dictionary.id }).from(dictionary).where(isTwin).all()) giveUp(twin.id)
}

/**
 * Removes a local term whose word belongs to another term on the server. A term that was only renamed to that
 * word may still stand there under its old one, and comes back with the next pull.
 */
function giveUp(id: string): void {
  deleteRow(dictionary, id)
  // Only an unsent change is withdrawn, as its row is gone. A waiting delete stays in the outbox,
  // because the server has yet to hear of it.
  if (pendingOp('dictionary', id) !== 'upsert') return
  dropEntry('dictionary', id)
  deferRow('dictionary', id)
}

/**
 * The server keeps one term for a word in any case. Where another device has added it already, that term
 * takes the local one's place.
 */
async function adoptRemoteDictionaryRow(
  context: SyncContext,
  localId: string,
  refusal: SyncRemoteError,
): Promise<SyncRemoteError | null> {
  const { remote, userId } = context
  const [local] = readRows(dictionary, [localId])
  // Deleted here while the push was on its way, so there is nothing left to settle.
  if (!local) return null
  const word = local.word.trim()
  let found: RemoteRow[] = []
  const lookUpFailure = await outcomeOf(async () => {
    found = await remote.selectWhere('dictionary', userId, [
      { column: 'word', op: 'ilike', value: word },
      { column: 'category', op: 'eq', value: local.category },
    ])
  })
  // Checked after the wait and before anything is written, as the account may have been left in
  // the meantime.
  assertCurrent(context)
  if (lookUpFailure) return lookUpFailure
  // The server's filter takes an asterisk for a wildcard.
  const isSameWord = (row: RemoteRow) => str(row.word)?.trim().toLowerCase() === word.toLowerCase()
  const twin = found.find((row) => isUuid(row.id) && row.id !== localId && isSameWord(row))
  // Nothing to adopt: the refusal stands and the local term stays untouched.
  if (!twin) return refusal
  const twinId = String(twin.id)

  // Deleted here and added anew before the server heard of it.
  if (pendingOp('dictionary', twinId) === 'delete') {
    // The old term must leave the server first, because it still holds the word the local one
    // needs.
    const failure = await outcomeOf(() => remote.deleteByIds('dictionary', userId, [twinId]))
    assertCurrent(context)
    return failure ?? sendTerm(context, localId)
  }
  // Renamed here, which the server has yet to hear of.
  const [here] = readRows(dictionary, [twinId])
  // Adopting would undo the rename. If the server has "colour" and the same id is "hue" here, the
  // refusal stands, and the word is free once the rename has arrived.
  if (here && here.word.toLowerCase() !== word.toLowerCase()) return refusal

  const [current] = readRows(dictionary, [localId])
  // Read again because the user may have changed or deleted the term during the requests. The
  // answer then belongs to a word that no longer applies.
  if (current?.word !== local.word || current.category !== local.category) return refusal
  // From here on the local term lives only in `current`, from which the better values are taken
  // below.
  giveUp(localId)
  await dictionaryAdapter.applyRemote(twin, context)
  const [adopted] = readRows(dictionary, [twinId])
  if (!adopted) return null
  const kept: Partial<Term> = {}
  if (!adopted.pronunciation && current.pronunciation) kept.pronunciation = current.pronunciation
  // The higher count wins and the two are not added up: 7 here and 5 there gives 7. The time of
  // last use goes with the count it belongs to.
  if (current.usageCount > adopted.usageCount) {
    kept.usageCount = current.usageCount
    kept.lastUsedAt = current.lastUsedAt ?? adopted.lastUsedAt
  }
  if (Object.keys(kept).length > 0) {
    const changed = { ...kept, updatedAt: Date.now() }
    getDatabase().update(dictionary).set(changed).where(eq(dictionary.id, twinId)).run()
    // Queued before it is sent, with only the fields that changed. That is why the result of the
    // sending below can be ignored.
    enqueueChange('dictionary', twinId, 'upsert', Object.keys(kept))
    await sendTerm(context, twinId)
  }
  return null
}
