import { count, desc, eq, inArray, type SQL, sql } from 'drizzle-orm'
import { isCommandResult } from '../../shared/dictation/command-result.ts'
import { normalizeMemoTag } from '../../shared/records/memo-tag.ts'
import type { HistoryEntry, HistoryListPage, HistoryMode } from '../../shared/records/types.ts'
import { findRows, isAmong } from '../data/contains.ts'
import { getDatabase } from '../data/database.ts'
import { history, memoTags } from '../data/tables.ts'
import { normalizeUnifiedSearchQuery } from './search-text.ts'

/** Entries that hold the text as it stands, or else, where none does, all of its words. */
export function textFilter(text: string): SQL {
  const query = normalizeUnifiedSearchQuery(text)
  const rows = findRows('history', [query])
  return isAmong('history', rows.length > 0 ? rows : findRows('history', query.split(' ')))
}

/** As one parameter, because a statement takes only so many. */
export function listed(ids: readonly string[]): SQL {
  return sql`(SELECT value FROM json_each(${JSON.stringify(ids)}))`
}

/** The filters of the records page stand for several modes or for one under another name. */
export function modeFilter(mode: string | undefined): SQL | undefined {
  switch (mode) {
    case undefined:
    case '':
    case 'all':
      return undefined
    case 'file':
      return eq(history.mode, 'file-transcription')
    case 'commandTranslate':
      return madeByCommand()
    default:
      return eq(history.mode, mode as HistoryMode)
  }
}

function madeByCommand(): SQL {
  getDatabase().$client.function('is_command_result', { deterministic: true }, (mode, originalText, polishedText) =>
    Number(isCommandResult({ mode, originalText, polishedText } as HistoryEntry)),
  )
  return sql`is_command_result(${history.mode}, ${history.originalText}, ${history.polishedText})`
}

export function favoriteFilter(isFavorite: boolean | undefined): SQL | undefined {
  return typeof isFavorite === 'boolean' ? eq(history.isFavorite, isFavorite) : undefined
}

export function carriesTag(tag: string): SQL {
  const tagged = getDatabase()
    .select({ id: memoTags.historyId })
    .from(memoTags)
    .where(eq(memoTags.tag, normalizeMemoTag(tag)))
  return inArray(history.id, tagged)
}

/** A page of the entries that meet a condition, by their creation. */
export function readPage(condition: SQL | undefined, page: number, pageSize: number, order = desc): HistoryListPage {
  const database = getDatabase()
  const total = database.select({ total: count() }).from(history).where(condition).get()?.total ?? 0
  const entries = database
    .select()
    .from(history)
    .where(condition)
    .orderBy(order(history.createdAt))
    .limit(pageSize)
    .offset(page * pageSize)
    .all()
  return { entries, total, page, pageSize, totalPages: Math.ceil(total / pageSize) }
}
