import { randomUUID } from 'node:crypto'
import { count, desc, eq, type SQL, sql } from 'drizzle-orm'
import { type CorrectedText, correctTerms } from '../../shared/dictionary/corrections.ts'
import {
  buildDictionaryUpdatePatch,
  dictionaryWriteProblemError,
  findDictionaryIdentityConflict,
  isUniqueConstraintViolation,
  type Validated,
  validateDictionaryDraft,
} from '../../shared/dictionary/policy.ts'
import type {
  DictionaryCategory,
  DictionaryEntry,
  DictionaryListPage,
  DictionaryPageRequest,
  DictionarySearchRequest,
  DictionaryUpdate,
  NewDictionaryEntry,
} from '../../shared/dictionary/types.ts'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { contains } from '../data/contains.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dictionary } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { exportDictionary, importDictionary } from './dictionary-files.ts'
import { invalidateTranscriptGlossary } from './transcript-glossary-service.ts'

const log = getLogger('DictionaryService')

/** The terms of the open account. */
export interface DictionaryService {
  add(input: NewDictionaryEntry): DictionaryEntry
  update(update: DictionaryUpdate): DictionaryEntry | undefined
  delete(id: string): boolean
  list(request: DictionaryPageRequest): DictionaryListPage
  search(request: DictionarySearchRequest): DictionaryListPage
  incrementUsage(id: string): void
  applyDictionaryCorrections(transcript: string): CorrectedText
  exportDictionary: typeof exportDictionary
  importDictionary: typeof importDictionary
}

const dictionaryService: DictionaryService = {
  add,
  update,
  delete: deleteEntry,
  list: ({ page, pageSize }) => readPage(undefined, desc(dictionary.createdAt), page, pageSize),
  search: ({ query, page, pageSize }) =>
    readPage(contains(dictionary.word, query), desc(dictionary.usageCount), page, pageSize),
  incrementUsage,
  applyDictionaryCorrections,
  exportDictionary,
  importDictionary,
}

export function getDictionaryService(): DictionaryService {
  return dictionaryService
}

function add(input: NewDictionaryEntry): DictionaryEntry {
  const draft = accepted(validateDictionaryDraft(input))
  const category = input.category ?? 'user'
  refuseDuplicate(draft.word, category)
  const now = Date.now()
  const [entry] = refusingDuplicate(
    draft.word,
    () =>
      getDatabase()
        .insert(dictionary)
        .values({ ...draft, id: randomUUID(), category, createdAt: now, updatedAt: now })
        .returning()
        .all() as [DictionaryEntry],
  )
  log.info(`Dictionary entry added: ${entry.id}`)
  announceChange(entry.id, [])
  return entry
}

function update({ id, ...changes }: DictionaryUpdate): DictionaryEntry | undefined {
  const patch = accepted(buildDictionaryUpdatePatch(changes))
  const stored = getDatabase().select().from(dictionary).where(eq(dictionary.id, id)).get()
  if (!stored) return undefined
  const word = patch.word ?? stored.word
  if (patch.word !== undefined || patch.category !== undefined) {
    refuseDuplicate(word, patch.category ?? stored.category, id)
  }
  const [entry] = refusingDuplicate(word, () =>
    getDatabase()
      .update(dictionary)
      .set({ ...patch, updatedAt: Date.now() })
      .where(eq(dictionary.id, id))
      .returning()
      .all(),
  )
  announceChange(id)
  return entry
}

function deleteEntry(id: string): boolean {
  // In one transaction: a deletion that the cloud never hears of would come back.
  const isDeleted = getDatabase().transaction((database) => {
    if (database.delete(dictionary).where(eq(dictionary.id, id)).run().changes === 0) return false
    syncQueue.pushDelete('dictionary', id)
    return true
  })
  if (!isDeleted) return false
  emptyWriteAheadLog()
  invalidateTranscriptGlossary()
  return true
}

/** Counted by dictation, not edited by the user: neither the glossary nor the cloud has to know. */
function incrementUsage(id: string): void {
  getDatabase()
    .update(dictionary)
    .set({ usageCount: sql`${dictionary.usageCount} + 1`, lastUsedAt: Date.now() })
    .where(eq(dictionary.id, id))
    .run()
}

function applyDictionaryCorrections(transcript: string): CorrectedText {
  if (!transcript.trim()) return { text: transcript, matchedIds: [] }
  const terms = getDatabase()
    .select({ id: dictionary.id, word: dictionary.word, pronunciation: dictionary.pronunciation })
    .from(dictionary)
    .orderBy(desc(dictionary.usageCount))
    .all()
  const corrected = correctTerms(transcript, terms)
  try {
    for (const id of corrected.matchedIds) incrementUsage(id)
  } catch (thrown) {
    // A full disk must not cost the corrections.
    log.warn(`Dictionary usage not counted: ${causeOf(thrown)}`)
  }
  return corrected
}

function readPage(condition: SQL | undefined, order: SQL, page: number, pageSize: number): DictionaryListPage {
  const database = getDatabase()
  const total = database.select({ total: count() }).from(dictionary).where(condition).get()?.total ?? 0
  const entries = database
    .select()
    .from(dictionary)
    .where(condition)
    .orderBy(order)
    .limit(pageSize)
    .offset(page * pageSize)
    .all()
  return { entries, total, page, pageSize, totalPages: Math.ceil(total / pageSize) }
}

function accepted<Value>(result: Validated<Value>): Value {
  if (!result.ok) throw dictionaryWriteProblemError(result.problem)
  return result.value
}

/** The database's own key tells "API" from "api". */
function refuseDuplicate(word: string, category: DictionaryCategory, excludedId?: string): void {
  const candidates = getDatabase()
    .select({ id: dictionary.id, word: dictionary.word })
    .from(dictionary)
    .where(eq(dictionary.category, category))
    .all()
  const existing = findDictionaryIdentityConflict(word, candidates, excludedId)
  if (existing) throw duplicate(`${word} (existing: ${existing.word})`)
}

function refusingDuplicate<Result>(word: string, write: () => Result): Result {
  try {
    return write()
  } catch (thrown) {
    throw isUniqueConstraintViolation(thrown) ? duplicate(word) : thrown
  }
}

function duplicate(words: string): VyraError {
  return new VyraError(ErrorCode.DictionaryDuplicate, `Duplicate word: ${words}`)
}

function announceChange(id: string, changed?: readonly string[]): void {
  invalidateTranscriptGlossary()
  syncQueue.pushOne('dictionary', id, changed)
}
