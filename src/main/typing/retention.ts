import { setImmediate } from 'node:timers/promises'
import { and, between, eq, exists, gt, inArray, lt, not, or, type SQLWrapper, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning, shouldLearnFromApp } from '../../shared/typing/applications.ts'
import { isLearnablePhrase, isLearnableTypedText } from '../../shared/typing/text/learnable-text.ts'
import { holdsPrivateNumber } from '../../shared/typing/text/private-numbers.ts'
import { type AccountDatabase, getDatabase, isDatabaseOpen } from '../data/database.ts'
import { inputActivity, personalPhrases, phraseEdges, suggestions, typingSamples } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { deleteOldInClosedDatabases } from './closed-databases.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'
import { getPersonalNgramIndex } from './personal-ngram-index.ts'

export const RETENTION_DAYS = 30

const DAY_MS = 86_400_000
const ROWS_READ = 200
const EDGES_CHECKED = 1000

const log = getLogger('InputTelemetryService')

/** Deletes what is too old, or wouldn't be learned today, in steps that hold nothing else up. */
export async function pruneInputData(): Promise<void> {
  if (!isDatabaseOpen()) return
  const database = getDatabase()
  try {
    await pruneUnlearnable(database)
  } catch (thrown) {
    log.warn(`코퍼스 정리 실패: ${causeOf(thrown)}`)
  }
  // The account was switched meanwhile; the next one is pruned on its own.
  if (!database.$client.open) return
  getPersonalGraphService().runMaintenance()
  await setImmediate()
  if (!database.$client.open) return
  try {
    const before = Date.now() - RETENTION_DAYS * DAY_MS
    deleteOld(database, before)
    deleteOldInClosedDatabases(before)
    log.info(`입력 데이터 보존 정리 완료 (${RETENTION_DAYS}일 초과)`)
  } catch (thrown) {
    log.warn(`보존 정리 실패: ${causeOf(thrown)}`)
  }
}

function deleteOld(database: AccountDatabase, before: number): void {
  database.transaction(() => {
    const samples = database.delete(typingSamples).where(lt(typingSamples.createdAt, before)).run().changes
    database.delete(inputActivity).where(lt(inputActivity.updatedAt, before)).run()
    database.delete(suggestions).where(lt(suggestions.createdAt, before)).run()
    if (samples > 0) getPersonalNgramIndex().invalidate()
  })
}

/** The rules for learning get stricter over time, and hold for what was learned before as well. */
async function pruneUnlearnable(database: AccountDatabase): Promise<void> {
  const phrases = await deleteWhere(database, personalPhrases, personalPhrases.phrase, ({ text, source, appName }) => {
    const isForeign = !shouldLearnFromApp(appName) || isAppScopedLearning(appName)
    return isForeign || !isLearnablePhrase(text) || (source === 'typed' && !isLearnableTypedText(text))
  })
  const samples = await deleteWhere(database, typingSamples, typingSamples.text, ({ text, source, appName }) => {
    const hasProse = text.split('\n').some(isLearnablePhrase)
    return !shouldLearnFromApp(appName) || !hasProse || (source === 'typed' && !isLearnableTypedText(text))
  })
  if (samples > 0) getPersonalNgramIndex().invalidate()
  await deleteLooseEdges(database)
  if (database.$client.open) hideStoredNumbers(database)
  if (phrases + samples > 0) log.info(`학습 규칙에 맞지 않는 코퍼스 정리: 문구 ${phrases}개, 표본 ${samples}개`)
}

/** What suggestions were made for was once kept as it was typed. */
function hideStoredNumbers(database: AccountDatabase): void {
  const { id, prefixText } = suggestions
  database.transaction(() => {
    for (const row of database.select({ id, prefixText }).from(suggestions).all()) {
      if (!holdsPrivateNumber(row.prefixText)) continue
      database.update(suggestions).set({ prefixText: '' }).where(eq(id, row.id)).run()
    }
  })
}

/** Edges name their sentences by text: without the sentence they would still hold it. */
async function deleteLooseEdges(database: AccountDatabase): Promise<void> {
  const newest = database.$client.prepare('SELECT max(rowid) FROM phrase_edges').pluck().get() as number | null
  for (let last = 0; last < (newest ?? 0) && database.$client.open; last += EDGES_CHECKED) {
    const isKnown = (sentence: SQLWrapper) =>
      exists(database.select({ one: sql`1` }).from(personalPhrases).where(eq(personalPhrases.phrase, sentence)))
    database
      .delete(phraseEdges)
      .where(
        and(
          between(sql`${phraseEdges}.rowid`, last + 1, last + EDGES_CHECKED),
          or(not(isKnown(phraseEdges.fromPhrase)), not(isKnown(phraseEdges.toPhrase))),
        ),
      )
      .run()
    await setImmediate()
  }
}

interface LearnedRow {
  text: string
  source: string
  appName: string | null
}

async function deleteWhere(
  database: AccountDatabase,
  table: typeof personalPhrases | typeof typingSamples,
  text: typeof personalPhrases.phrase | typeof typingSamples.text,
  isUnwanted: (row: LearnedRow) => boolean,
): Promise<number> {
  const rowId = sql<number>`rowid`
  let deleted = 0
  for (let last = 0; database.$client.open; await setImmediate()) {
    const rows = database
      .select({ rowId, id: table.id, text, source: table.source, appName: table.appName })
      .from(table)
      .where(gt(rowId, last))
      .orderBy(rowId)
      .limit(ROWS_READ)
      .all()
    const unwanted = rows.filter(isUnwanted).map(({ id }) => id)
    if (unwanted.length > 0) deleted += database.delete(table).where(inArray(table.id, unwanted)).run().changes
    last = rows.at(-1)?.rowId ?? last
    if (rows.length < ROWS_READ) break
  }
  return deleted
}
