import { dirname, join, resolve } from 'node:path'
import { and, desc, eq, ne } from 'drizzle-orm'
import { app } from 'electron'
import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { normalizeMemoTag } from '../../shared/records/memo-tag.ts'
import type { HistoryEntry, MemoExportRequest } from '../../shared/records/types.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import { getDatabase } from '../data/database.ts'
import { history, memoTags } from '../data/tables.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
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

/** The same in every language of the program, for whatever reads such files. */
function memoMarkdown(rows: readonly ExportRow[], now: Date): string {
  const lines = [`# Zared Memo Export — ${localDayKey(now)}`, '']
  if (rows.length === 0) lines.push('No memo entries found.')
  for (const [tag, tagged] of Map.groupBy(rows, (row) => row.tag)) {
    lines.push(`## ${tag === null ? 'Untagged' : `#${tag}`}`, '')
    for (const [day, ofDay] of Map.groupBy(tagged, ({ entry }) => localDayKey(new Date(entry.createdAt)))) {
      lines.push(`### ${day}`, '', ...ofDay.map(({ entry }) => entryLine(entry)), '')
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

function entryLine(entry: HistoryEntry): string {
  const { createdAt, duration, title, polishedText, originalText } = entry
  const label = title?.trim() ? `[${title.trim()}] ` : ''
  return `- **${timeOfDay(new Date(createdAt))}** (${Math.round(duration)}s): ${label}${polishedText ?? originalText}`
}

/** By hand: newer language data writes "AM" for the Korean word. */
function timeOfDay(date: Date): string {
  const hour = String(date.getHours() % 12 || 12).padStart(2, '0')
  return `${date.getHours() < 12 ? '오전' : '오후'} ${hour}:${String(date.getMinutes()).padStart(2, '0')}`
}
