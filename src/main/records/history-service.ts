import { randomUUID } from 'node:crypto'
import { and, asc, desc, eq, lt, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import type {
  HistoryEntry,
  HistoryListPage,
  HistoryQueryParams,
  HistorySearchParams,
  HistoryUpdate,
  NewHistoryEntry,
} from '../../shared/records/types.ts'
import { countLexicalWords } from '../../shared/typing/text/lexical-words.ts'
import { getDatabase } from '../data/database.ts'
import { changedFields, syncQueue } from '../data/sync-queue.ts'
import { history, stats } from '../data/tables.ts'
import { getForegroundWindowInfo } from '../system/foreground-window.ts'
import { getLogger } from '../system/logger.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { deleteHistoryLocally } from './history-deletion.ts'
import { carriesTag, favoriteFilter, modeFilter, readPage, textFilter } from './history-queries.ts'
import { readHistoryStats } from './history-stats.ts'
import { generateTitle } from './history-title.ts'

const log = getLogger('HistoryService')
const DEFAULT_PAGE_SIZE = 50
const TITLE_AFTER_MS = 100

/** The record of every finished dictation, caption run and file transcription of the open account. */
export interface HistoryService {
  create(input: NewHistoryEntry): HistoryEntry
  getById(id: string): HistoryEntry | undefined
  getAll(params?: HistoryQueryParams): HistoryListPage
  list(params: HistoryQueryParams): HistoryListPage
  search(params: HistorySearchParams): HistoryListPage
  setFavorite(id: string, isFavorite: boolean): HistoryEntry | undefined
  update(patch: HistoryUpdate): HistoryEntry | undefined
  delete(id: string): boolean
  deleteAll(): void
  getStats: typeof readHistoryStats
  generateTitle: typeof generateTitle
}

const historyService: HistoryService = {
  create,
  getById,
  getAll: (params = {}) => list(params),
  list,
  search: ({ query, ...page }) => list({ search: query, ...page }),
  setFavorite,
  update,
  delete: deleteOne,
  deleteAll,
  getStats: readHistoryStats,
  generateTitle,
}

export function getHistoryService(): HistoryService {
  return historyService
}

function create(input: NewHistoryEntry): HistoryEntry {
  const now = Date.now()
  const [entry] = getDatabase()
    .insert(history)
    .values({ createdAt: now, ...input, id: randomUUID(), title: null, summaryText: null, updatedAt: now })
    .returning()
    .all() as [HistoryEntry]
  try {
    addToTotals(entry, now)
  } catch (thrown) {
    // The entry is stored, and that is what the caller asked for.
    log.warn(`History totals not updated: ${causeOf(thrown)}`)
  }
  log.info(`History entry created: ${entry.id}`)
  syncQueue.pushOne('history', entry.id, [])
  if (entry.audioLocalPath) syncQueue.pushOne('history_audio', entry.id)
  learn(entry)
  // Spoken words are on their way into a window just now, and come first.
  setTimeout(() => void generateTitle(entry.id).catch(() => {}), TITLE_AFTER_MS)
  return entry
}

function addToTotals({ duration, wordCount }: HistoryEntry, now: number): void {
  getDatabase()
    .update(stats)
    .set({
      totalDuration: sql`${stats.totalDuration} + ${duration}`,
      totalWords: sql`${stats.totalWords} + ${wordCount}`,
      sessionCount: sql`${stats.sessionCount} + 1`,
      lastSessionAt: now,
      lastUpdated: now,
    })
    .where(eq(stats.id, 1))
    .run()
}

function learn({ mode, originalText, focusedAppName, focusedAppWindowTitle }: HistoryEntry): void {
  try {
    // What was spoken into an application is learned as if it had been typed there, or not at all.
    const isWrittenSomewhere = mode !== 'caption' && mode !== 'file-transcription'
    const target = isWrittenSomewhere ? getForegroundWindowInfo() : null
    getInputTelemetryService().recordExternalText(originalText, {
      appName: focusedAppName ?? target?.appName,
      windowTitle: focusedAppWindowTitle ?? target?.title,
      source: 'zared',
    })
  } catch {
    // Learning is a by-product and never the record's business.
  }
}

function getById(id: string): HistoryEntry | undefined {
  return getDatabase().select().from(history).where(eq(history.id, id)).get()
}

function list(params: HistoryQueryParams): HistoryListPage {
  const page = Math.max(0, params.page ?? 0)
  const pageSize = Math.max(1, params.pageSize ?? DEFAULT_PAGE_SIZE)
  const tag = params.tag?.trim()
  const text = (params.search ?? params.query)?.trim()
  const { beforeCreatedAt } = params
  const condition = and(
    modeFilter(params.mode?.trim()),
    favoriteFilter(params.isFavorite),
    tag ? carriesTag(tag) : undefined,
    text ? textFilter(text) : undefined,
    Number.isFinite(beforeCreatedAt) ? lt(history.createdAt, beforeCreatedAt as number) : undefined,
  )
  return readPage(condition, page, pageSize, params.sortOrder === 'asc' ? asc : desc)
}

function setFavorite(id: string, isFavorite: boolean): HistoryEntry | undefined {
  const stored = getById(id)
  return stored && change(stored, { isFavorite })
}

function update(patch: HistoryUpdate): HistoryEntry | undefined {
  const stored = patch.id ? getById(patch.id) : undefined
  if (!stored) return undefined
  const polishedText = 'polishedText' in patch ? (patch.polishedText ?? null) : stored.polishedText
  const originalText = patch.originalText ?? stored.originalText
  const hasNewText = 'polishedText' in patch || patch.originalText !== undefined
  return change(stored, {
    title: 'title' in patch ? patch.title?.trim() || null : stored.title,
    polishedText,
    originalText,
    wordCount: hasNewText ? countLexicalWords(polishedText ?? originalText) : stored.wordCount,
  })
}

function change(stored: HistoryEntry, values: Partial<HistoryEntry>): HistoryEntry | undefined {
  const { id } = stored
  const [changed] = getDatabase()
    .update(history)
    .set({ ...values, updatedAt: Date.now() })
    .where(eq(history.id, id))
    .returning()
    .all()
  if (changed) syncQueue.pushOne('history', id, changedFields(stored, changed))
  return changed
}

function deleteOne(id: string): boolean {
  const announce = ({ deleted }: { deleted: number }) => {
    if (deleted > 0) syncQueue.pushDelete('history', id)
  }
  return deleteHistoryLocally({ ids: [id] }, announce).deleted > 0
}

function deleteAll(): void {
  // With the rows in one transaction: a deletion that the cloud never hears of would come back.
  deleteHistoryLocally('all', ({ ids }) => {
    for (const id of ids) syncQueue.pushDelete('history', id)
  })
  log.info('All history entries deleted')
}
