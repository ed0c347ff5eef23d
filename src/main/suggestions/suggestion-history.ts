import { randomUUID } from 'node:crypto'
import { desc, eq } from 'drizzle-orm'
import type { SuggestionHistoryItem } from '../../shared/typing/suggestion-state.ts'
import { SUGGESTION_CONTEXT_MAX_CHARS } from '../../shared/typing/text/writing-context.ts'
import { getDatabase } from '../data/database.ts'
import { suggestions } from '../data/tables.ts'
import { attemptBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'

interface SuggestionRecordInput {
  appName: string | null
  /** Empty where the text may not be kept. */
  prefix: string
  text: string
  candidateCount: number
  model: string
  latencyMs: number
}

/** The sets of suggestions that were shown, a row each. None of these ever fails: a suggestion doesn't depend on it. */
export interface SuggestionRepository {
  /** Answers the row's id; null when it couldn't be written. */
  record(input: SuggestionRecordInput): string | null
  updateSessionCandidates(id: string, candidateCount: number): void
  markSessionAccepted(id: string, text: string): void
  /** For a set without a row id: the newest one with the same text is meant. */
  markAccepted(text: string): void
  /** Newest first. */
  list(limit: number): SuggestionHistoryItem[]
}

const HISTORY_LIMIT_MAX = 200
const attempt = attemptBy(getLogger('SuggestionRepository'))

export function createSqliteSuggestionRepository(): SuggestionRepository {
  return { record, updateSessionCandidates, markSessionAccepted, markAccepted, list }
}

function record({ prefix, text, ...rest }: SuggestionRecordInput): string | null {
  return attempt('제안 기록 실패', null, () => {
    const id = randomUUID()
    const prefixText = prefix.slice(-SUGGESTION_CONTEXT_MAX_CHARS)
    const row = { ...rest, id, prefixText, suggestionText: text, createdAt: Date.now() }
    getDatabase().insert(suggestions).values(row).run()
    return id
  })
}

function updateSessionCandidates(id: string, candidateCount: number): void {
  attempt('제안 후보 수 갱신 실패', undefined, () => {
    getDatabase().update(suggestions).set({ candidateCount }).where(eq(suggestions.id, id)).run()
  })
}

function markSessionAccepted(id: string, text: string): void {
  attempt('수락 기록 실패', undefined, () => {
    getDatabase().update(suggestions).set({ accepted: true, suggestionText: text }).where(eq(suggestions.id, id)).run()
  })
}

function markAccepted(text: string): void {
  attempt('수락 기록 실패', undefined, () => {
    const row = getDatabase()
      .select({ id: suggestions.id })
      .from(suggestions)
      .where(eq(suggestions.suggestionText, text))
      .orderBy(desc(suggestions.createdAt))
      .limit(1)
      .get()
    if (row) getDatabase().update(suggestions).set({ accepted: true }).where(eq(suggestions.id, row.id)).run()
  })
}

function list(limit: number): SuggestionHistoryItem[] {
  return attempt('제안 이력 조회 실패', [], () =>
    getDatabase()
      .select({
        id: suggestions.id,
        appName: suggestions.appName,
        prefixText: suggestions.prefixText,
        suggestionText: suggestions.suggestionText,
        model: suggestions.model,
        latencyMs: suggestions.latencyMs,
        accepted: suggestions.accepted,
        createdAt: suggestions.createdAt,
      })
      .from(suggestions)
      .orderBy(desc(suggestions.createdAt))
      .limit(Math.min(HISTORY_LIMIT_MAX, Math.max(1, Math.trunc(limit) || 1)))
      .all(),
  )
}
