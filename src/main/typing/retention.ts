import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning, shouldLearnFromApp } from '../../shared/typing/applications.ts'
import { isLearnablePhrase, isLearnableTypedText } from '../../shared/typing/text/learnable-text.ts'
import { type AccountDatabase, getDatabase, isDatabaseOpen } from '../data/database.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { takeShortTurns } from '../system/short-turns.ts'
import { AGING_TABLES, deleteOldInClosedDatabases } from './closed-databases.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'
import { getPersonalNgramIndex } from './personal-ngram-index.ts'

export const RETENTION_DAYS = 30

const DAY_MS = 86_400_000
const ROWS_AT_ONCE = 50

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
  try {
    const before = Date.now() - RETENTION_DAYS * DAY_MS
    await deleteOld(database, before)
    deleteOldInClosedDatabases(before)
    log.info(`입력 데이터 보존 정리 완료 (${RETENTION_DAYS}일 초과)`)
  } catch (thrown) {
    log.warn(`보존 정리 실패: ${causeOf(thrown)}`)
  }
}

async function deleteOld({ $client }: AccountDatabase, before: number): Promise<void> {
  const giveWay = takeShortTurns()
  for (const [table, age] of AGING_TABLES) {
    const remove = $client.prepare(
      `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${age} < ? LIMIT ${ROWS_AT_ONCE})`,
    )
    while ($client.open && remove.run(before).changes > 0) {
      if (table === 'typing_samples') getPersonalNgramIndex().invalidate()
      await giveWay()
    }
  }
}

interface LearnedRow {
  text: string
  source: string
  appName: string | null
}

/** The rules for learning get stricter over time, and hold for what was learned before as well. */
async function pruneUnlearnable(database: AccountDatabase): Promise<void> {
  const learned = 'source, app_name AS appName'
  const isUnworthy = ({ text, source }: LearnedRow) => source === 'typed' && !isLearnableTypedText(text)
  const phrases = await checkRows<LearnedRow>(database, 'personal_phrases', `phrase AS text, ${learned}`, (row) => {
    const isForeign = !shouldLearnFromApp(row.appName) || isAppScopedLearning(row.appName)
    return isForeign || !isLearnablePhrase(row.text) || isUnworthy(row)
  })
  const samples = await checkRows<LearnedRow>(database, 'typing_samples', `text, ${learned}`, (row) => {
    const hasProse = row.text.split('\n').some(isLearnablePhrase)
    return !shouldLearnFromApp(row.appName) || !hasProse || isUnworthy(row)
  })
  if (samples > 0) getPersonalNgramIndex().invalidate()
  // Edges name their sentences by text: without the sentence they would still hold it.
  const ends = '(SELECT count(*) FROM personal_phrases WHERE phrase IN (from_phrase, to_phrase)) AS ends'
  await checkRows<{ ends: number }>(database, 'phrase_edges', ends, (edge) => edge.ends < 2)
  if (phrases + samples > 0) log.info(`학습 규칙에 맞지 않는 코퍼스 정리: 문구 ${phrases}개, 표본 ${samples}개`)
}

/** The rules change with the program's version alone, and each reads a row once. Answers how many were wrong. */
async function checkRows<Row>(
  { $client }: AccountDatabase,
  table: string,
  columns: string,
  isWrong: (row: Row) => boolean,
): Promise<number> {
  if (!$client.open) return 0
  const next = $client.prepare<[number], Row & { row: number }>(
    `SELECT rowid AS row, ${columns} FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
  )
  const remove = $client.prepare(`DELETE FROM ${table} WHERE rowid = ?`)
  const place = `checked:${table}`
  const version = app.getVersion()
  const [checkedBy, checkedRow] = getSyncState(place)?.split(' ') ?? []
  let last = checkedBy === version ? Number(checkedRow) : 0
  let removed = 0
  const checkSome = $client.transaction(() => {
    const rows = next.all(last)
    const wrong = rows.filter(isWrong)
    for (const { row } of wrong) remove.run(row)
    last = rows.at(-1)?.row ?? last
    if (rows.length > 0) setSyncState(place, `${version} ${last}`)
    removed += wrong.length
    return rows.length === ROWS_AT_ONCE
  })
  const giveWay = takeShortTurns()
  while ($client.open && checkSome()) await giveWay()
  return removed
}
