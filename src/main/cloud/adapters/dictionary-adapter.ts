import { and, eq, ne } from 'drizzle-orm'
import { DICTIONARY_CATEGORIES } from '../../../shared/dictionary/types.ts'
import { getDatabase } from '../../data/database.ts'
import { dictionary } from '../../data/tables.ts'
import { invalidateTranscriptGlossary } from '../../dictionary/transcript-glossary-service.ts'
import { deferRow } from '../deferred-rows.ts'
import { dropEntry, pendingOp } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent, type SyncRemoteError } from '../sync-errors.ts'
import type { SyncContext, TableAdapter } from '../sync-types.ts'
import { deleteRow, hasRow, listVersions, readRows, storeRemoteRow } from './local-rows.ts'
import { deleteRemote, outcomeOf, pushRows } from './upload.ts'
import { int, iso, isUuid, ms, nullableIso, nullableMs, oneOf, str } from './values.ts'

const ALREADY_THERE = '23505'

type Term = typeof dictionary.$inferSelect

export const dictionaryAdapter: TableAdapter = {
  entity: 'dictionary',
  pull: {},
  listLocalVersions: () => listVersions(dictionary),
  hasLocal: (id) => hasRow(dictionary, id),
  push: (context, ids) =>
    pushRows(context, 'dictionary', { table: dictionary, ids }, dictionaryToRemote, async (id, error) =>
      error.code === ALREADY_THERE ? adoptRemoteDictionaryRow(context, id, error) : error,
    ),
  pushDeletes: (context, ids) => deleteRemote(context, 'dictionary', ids),
  applyRemote(row) {
    const { id } = row
    const word = str(row.word)
    if (!isUuid(id) || word === null) return false
    const category = oneOf(row.category, DICTIONARY_CATEGORIES) ?? 'user'
    const updatedAt = ms(row.updated_at, Date.now())
    const values = {
      word,
      pronunciation: str(row.pronunciation),
      category,
      usageCount: int(row.usage_count) ?? 0,
      lastUsedAt: nullableMs(row.last_used_at),
      updatedAt,
    }
    return getDatabase().transaction((database) => {
      const isTwin = and(eq(dictionary.word, word), eq(dictionary.category, category), ne(dictionary.id, id))
      for (const twin of database.select({ id: dictionary.id }).from(dictionary).where(isTwin).all()) giveUp(twin.id)
      const isNews = storeRemoteRow(dictionary, id, values, { createdAt: ms(row.created_at, updatedAt) })
      if (isNews) invalidateTranscriptGlossary()
      return isNews
    })
  },
  deleteLocal(id) {
    invalidateTranscriptGlossary()
    return deleteRow(dictionary, id)
  },
}

/**
 * Removes a local term whose word belongs to another term on the server. A term that was only renamed to that
 * word may still stand there under its old one, and comes back with the next pull.
 */
function giveUp(id: string): void {
  deleteRow(dictionary, id)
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
  if (!local) return null
  const word = local.word.trim()
  let found: RemoteRow[] = []
  const lookUpFailure = await outcomeOf(async () => {
    found = await remote.selectWhere('dictionary', userId, [
      { column: 'word', op: 'ilike', value: word },
      { column: 'category', op: 'eq', value: local.category },
    ])
  })
  assertCurrent(context)
  if (lookUpFailure) return lookUpFailure
  // The server's filter takes an asterisk for a wildcard.
  const isSameWord = (row: RemoteRow) => str(row.word)?.trim().toLowerCase() === word.toLowerCase()
  const twin = found.find((row) => isUuid(row.id) && row.id !== localId && isSameWord(row))
  if (!twin) return refusal
  const twinId = String(twin.id)

  // That term is gone here, or has another word by now, which is still to be sent: its old word is free.
  const waiting = pendingOp('dictionary', twinId)
  if (waiting) {
    const makeRoom = () =>
      waiting === 'delete'
        ? remote.deleteByIds('dictionary', userId, [twinId])
        : remote.updateMatching('dictionary', userId, { id: twinId }, { word: `${word} ${twinId}` })
    const failure =
      (await outcomeOf(makeRoom)) ??
      (await outcomeOf(() => remote.upsert('dictionary', [dictionaryToRemote(local, userId)])))
    assertCurrent(context)
    return failure
  }

  const [current] = readRows(dictionary, [localId])
  if (current?.word !== local.word || current.category !== local.category) return refusal
  giveUp(localId)
  await dictionaryAdapter.applyRemote(twin, context)
  const [adopted] = readRows(dictionary, [twinId])
  if (adopted && current.usageCount > adopted.usageCount) {
    const counted = {
      ...adopted,
      usageCount: current.usageCount,
      lastUsedAt: current.lastUsedAt ?? adopted.lastUsedAt,
      updatedAt: Date.now(),
    }
    getDatabase().update(dictionary).set(counted).where(eq(dictionary.id, twinId)).run()
    // A count that is lost on the way goes up with the term's next change.
    await outcomeOf(() => remote.upsert('dictionary', [dictionaryToRemote(counted, userId)]))
  }
  return null
}

function dictionaryToRemote(term: Term, userId: string): RemoteRow {
  return {
    id: term.id,
    user_id: userId,
    word: term.word,
    pronunciation: term.pronunciation,
    category: term.category,
    usage_count: Math.round(term.usageCount),
    last_used_at: nullableIso(term.lastUsedAt),
    created_at: iso(term.createdAt),
  }
}
