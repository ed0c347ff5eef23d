import { dirname, join, resolve } from 'node:path'
import { and, desc, eq, ne } from 'drizzle-orm'
import { app } from 'electron'
import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { normalizeMemoTag } from '../../shared/records/memo-tag.ts'
import type { HistoryEntry, MemoExportRequest } from '../../shared/records/types.ts'
import { regionalLocale } from '../../shared/texts/regional-locale.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import { getDatabase } from '../data/database.ts'
import { history, memoTags } from '../data/tables.ts'
import { configGet } from '../settings/config-service.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { systemLanguages } from '../system/system-languages.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { favoriteFilter, modeFilter, textFilter } from './history-queries.ts'

const log = getLogger('MemoService')

const SAFE_TAG_LENGTH = 64

interface ExportRow {
  entry: HistoryEntry
  tag: string | null
}

/** Writes entries as Markdown, by tag and day, into the exports folder and answers the file's path. */
export function exportMarkdown(request: MemoExportRequest = {}): string {
  const now = new Date()
  const tag = request.tag ? normalizeMemoTag(request.tag) : undefined
  const text = memoMarkdown(findRows(request, tag), now)
  const folder = join(app.getPath('userData'), 'exports')
  const path = join(folder, buildMemoExportFileName(tag, now.getTime()))
  if (dirname(resolve(path)) !== resolve(folder)) {
    throw new VyraError(ErrorCode.MemoExportFailed, 'Memo export path escapes the exports folder')
  }
  try {
    writeFileAtomically(path, text)
  } catch (thrown) {
    throw errorFrom(thrown, ErrorCode.MemoExportFailed, 'Failed to export memo')
  }
  // The file may be named after what the user wrote.
  log.info(`Memo exported: ${text.length} characters`)
  return path
}

function buildMemoExportFileName(tag: string | undefined, time: number): string {
  return ['memo', tag && sanitizeMemoExportTag(tag), `${time}.md`].filter(Boolean).join('_')
}

/** A piece of a file name that every system takes and that leads nowhere else. */
export function sanitizeMemoExportTag(tag: string): string {
  const safe = tag
    .normalize('NFC')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
    .replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, '_')
    .replace(/\s+/g, '_')
    .replace(/\.{2,}/g, '.')
    .replace(/_+/g, '_')
    .replace(/^[._]+|[._]+$/g, '')
  return [...safe]
    .slice(0, SAFE_TAG_LENGTH)
    .join('')
    .replace(/[._]+$/, '')
}

function memoMarkdown(rows: readonly ExportRow[], now: Date): string {
  const t = getPopupTranslator()
  const timeOfDay = timeFormat()
  const lines = [`# ${t('nav.records')} — ${localDayKey(now)}`, '']
  if (rows.length === 0) lines.push(t('records.noResults.title'))
  for (const [tag, tagged] of Map.groupBy(rows, (row) => row.tag)) {
    lines.push(`## ${tag === null ? t('records.tags.none') : `#${tag}`}`, '')
    for (const [day, ofDay] of Map.groupBy(tagged, ({ entry }) => localDayKey(new Date(entry.createdAt)))) {
      lines.push(`### ${day}`, '', ...ofDay.map(({ entry }) => entryLine(entry, timeOfDay)), '')
    }
  }
  return lines.join('\n')
}

function findRows(request: MemoExportRequest, tag: string | undefined): ExportRow[] {
  const { mode, isFavorite, search } = request
  const text = search?.trim()
  return getDatabase()
    .select({ entry: history, tag: memoTags.tag })
    .from(history)
    .leftJoin(memoTags, eq(memoTags.historyId, history.id))
    .where(
      and(
        // Of a failed dictation there may be nothing but its sound.
        ne(history.originalText, ''),
        modeFilter(mode),
        favoriteFilter(isFavorite),
        text ? textFilter(text) : undefined,
        tag === undefined ? undefined : eq(memoTags.tag, tag),
      ),
    )
    .orderBy(desc(history.createdAt))
    .all()
}

function entryLine(entry: HistoryEntry, timeOfDay: TimeFormat): string {
  const { createdAt, duration, title, polishedText, originalText } = entry
  const label = title?.trim() ? `[${title.trim()}] ` : ''
  return `- **${timeOfDay(new Date(createdAt))}** (${Math.round(duration)}s): ${label}${polishedText ?? originalText}`
}

type TimeFormat = (date: Date) => string

/** Made once: years of records would take longer to be dated than to be read. */
function timeFormat(): TimeFormat {
  const language = configGet('language')
  if (language !== 'ko') {
    const locale = regionalLocale(language, systemLanguages())
    return new Intl.DateTimeFormat(locale, { timeStyle: 'short' }).format
  }
  // By hand: newer language data writes "AM" for the Korean word.
  return (date) => {
    const hour = String(date.getHours() % 12 || 12).padStart(2, '0')
    return `${date.getHours() < 12 ? '오전' : '오후'} ${hour}:${String(date.getMinutes()).padStart(2, '0')}`
  }
}
