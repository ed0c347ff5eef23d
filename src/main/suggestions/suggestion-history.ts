import { randomUUID } from 'node:crypto'
import { desc, eq } from 'drizzle-orm'
import { shouldLearnFromApp } from '../../shared/typing/applications.ts'
import type { SuggestionHistoryItem } from '../../shared/typing/suggestion-state.ts'
import { SUGGESTION_CONTEXT_MAX_CHARS } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getDatabase } from '../data/database.ts'
import { suggestions } from '../data/tables.ts'
import { configGet } from '../settings/config-service.ts'
import { attemptBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'

interface SessionRecord {
  prefix: string
  text: string
  candidateCount: number
  model: string
  latencyMs: number
}

const MOST_LISTED = 200
const attempt = attemptBy(getLogger('SuggestionRepository'))

/** Answers the row's id; null when it couldn't be written, which keeps no suggestion from being shown. */
export function recordSession(
  { appName, terminalMode }: TypedContext,
  { prefix, text, candidateCount, model, latencyMs }: SessionRecord,
): string | null {
  // What a terminal shows may hold secrets, whichever program it runs in.
  const mayKeepText = configGet('inputLearnTypedText') === true && shouldLearnFromApp(appName) && !terminalMode
  return attempt('제안 기록 실패', null, () => {
    const id = randomUUID()
    getDatabase()
      .insert(suggestions)
      .values({
        id,
        appName,
        prefixText: mayKeepText ? prefix.slice(-SUGGESTION_CONTEXT_MAX_CHARS) : '',
        suggestionText: text,
        candidateCount,
        model,
        latencyMs,
        createdAt: Date.now(),
      })
      .run()
    return id
  })
}

export function updateCandidateCount(id: string, candidateCount: number): void {
  attempt('제안 후보 수 갱신 실패', undefined, () => {
    getDatabase().update(suggestions).set({ candidateCount }).where(eq(suggestions.id, id)).run()
  })
}

/** Without an id, because its row couldn't be written, the newest one with the same text is meant. */
export function markSuggestionAccepted(id: string | null, text: string): void {
  attempt('수락 기록 실패', undefined, () => {
    const row = id ?? newestWith(text)
    if (!row) return
    getDatabase().update(suggestions).set({ accepted: true, suggestionText: text }).where(eq(suggestions.id, row)).run()
  })
}

function newestWith(text: string): string | undefined {
  return getDatabase()
    .select({ id: suggestions.id })
    .from(suggestions)
    .where(eq(suggestions.suggestionText, text))
    .orderBy(desc(suggestions.createdAt))
    .limit(1)
    .get()?.id
}

/** Newest first. */
export function listSuggestions(limit = 50): SuggestionHistoryItem[] {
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
      .limit(Math.min(MOST_LISTED, Math.max(1, Math.trunc(limit) || 1)))
      .all(),
  )
}
