import { eq, inArray, type SQL } from 'drizzle-orm'
import type { HistoryEntry, HistoryMode } from '../../shared/records/types.ts'
import { anyContains } from '../data/like-pattern.ts'
import { history } from '../data/tables.ts'

export const SEARCHED_HISTORY_COLUMNS = [history.originalText, history.polishedText, history.title, history.summaryText]

export function textFilter(text: string): SQL | undefined {
  return anyContains(text, SEARCHED_HISTORY_COLUMNS)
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
      return inArray(history.mode, ['command', 'translate'])
    default:
      return eq(history.mode, mode as HistoryMode)
  }
}

export function favoriteFilter(isFavorite: boolean | undefined): SQL | undefined {
  return typeof isFavorite === 'boolean' ? eq(history.isFavorite, isFavorite) : undefined
}

/** What is processed, where processing made something of it. */
export function shownText(entry: Pick<HistoryEntry, 'polishedText' | 'originalText'>): string {
  return entry.polishedText ?? entry.originalText
}
