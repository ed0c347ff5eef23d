import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning, shouldLearnFromApp } from '../../shared/typing/applications.ts'
import { isLearnablePhrase, isLearnableTypedText } from '../../shared/typing/text/learnable-text.ts'
import { type AccountDatabase, getDatabase, isDatabaseOpen } from '../data/database.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { getLogger } from '../system/logger.ts'
import { takeShortTurns } from '../system/short-turns.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'
import { getPersonalNgramIndex } from './personal-ngram-index.ts'

export const RETENTION_DAYS = 30

const DAY_MS = 86_400_000
/** Each with the column of its age. */
const AGING_TABLES = [
  ['input_activity', 'updated_at'],
  ['typing_samples', 'created_at'],
  ['suggestions', 'created_at'],
] as const
/** The version of the program whose rules for learning what is stored has passed. */
const CHECKED_BY = 'learned-texts-checked-by'

const log = getLogger('InputTelemetryService')

/** Deletes what is too old, or wouldn't be learned today. */
export async function pruneInputData(): Promise<void> {
  if (!isDatabaseOpen()) return
  const database = getDatabase()
  try {
    if (getSyncState(CHECKED_BY) !== app.getVersion()) await pruneUnlearnable(database)
  } catch (thrown) {
    log.warn(`코퍼스 정리 실패: ${causeOf(thrown)}`)
  }
  // The account was switched meanwhile; the next one is pruned on its own.
  if (!database.$client.open) return
  getPersonalGraphService().runMaintenance()
  try {
    const before = Date.now() - RETENTION_DAYS * DAY_MS
    for (const [table, age] of AGING_TABLES) {
      database.$client.prepare(`DELETE FROM ${table} WHERE ${age} < ?`).run(before)
    }
    getPersonalNgramIndex().invalidate()
    log.info(`입력 데이터 보존 정리 완료 (${RETENTION_DAYS}일 초과)`)
  } catch (thrown) {
    log.warn(`보존 정리 실패: ${causeOf(thrown)}`)
  }
}

interface LearnedRow {
  id: string
  text: string
  source: string
  appName: string | null
}

/** The rules for learning get stricter over time, and hold for what was learned before as well. */
async function pruneUnlearnable(database: AccountDatabase): Promise<void> {
  const isUnworthy = ({ text, source }: LearnedRow) => source === 'typed' && !isLearnableTypedText(text)
  const phrases = await deleteRows(database, 'personal_phrases', 'phrase', (row) => {
    const isForeign = !shouldLearnFromApp(row.appName) || isAppScopedLearning(row.appName)
    return isForeign || !isLearnablePhrase(row.text) || isUnworthy(row)
  })
  const samples = await deleteRows(database, 'typing_samples', 'text', (row) => {
    const hasProse = row.text.split('\n').some(isLearnablePhrase)
    return !shouldLearnFromApp(row.appName) || !hasProse || isUnworthy(row)
  })
  if (!database.$client.open) return
  // Edges name their sentences by text: without the sentence they would still hold it.
  const isGone = (end: string) => `${end} NOT IN (SELECT phrase FROM personal_phrases)`
  database.$client.exec(`DELETE FROM phrase_edges WHERE ${isGone('from_phrase')} OR ${isGone('to_phrase')}`)
  setSyncState(CHECKED_BY, app.getVersion())
  if (phrases + samples > 0) log.info(`학습 규칙에 맞지 않는 코퍼스 정리: 문구 ${phrases}개, 표본 ${samples}개`)
}

/** Answers how many there were. */
async function deleteRows(
  { $client }: AccountDatabase,
  table: string,
  text: string,
  isWrong: (row: LearnedRow) => boolean,
): Promise<number> {
  if (!$client.open) return 0
  const rows = $client.prepare<[], LearnedRow>(`SELECT id, ${text} AS text, source, app_name AS appName FROM ${table}`)
  const remove = $client.prepare(`DELETE FROM ${table} WHERE id = ?`)
  const giveWay = takeShortTurns()
  let deleted = 0
  for (const row of rows.all()) {
    if (!$client.open) break
    if (isWrong(row)) deleted += remove.run(row.id).changes
    await giveWay()
  }
  return deleted
}
