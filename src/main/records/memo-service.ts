import { randomUUID } from 'node:crypto'
import { and, count, desc, eq } from 'drizzle-orm'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { memoTagKey, normalizeMemoTag, validateMemoTag } from '../../shared/records/memo-tag.ts'
import type { HistoryListPage, MemoTag, MemoTagCount, MemoTagSearchParams } from '../../shared/records/types.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { memoTags } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { carriesTag, readPage } from './history-queries.ts'
import { exportMarkdown } from './memo-export.ts'

const log = getLogger('MemoService')

/** The tags that the user puts on entries of the history. */
export interface MemoService {
  getTagsForEntry(historyId: string): MemoTag[]
  addTag(historyId: string, tag: string): MemoTag
  removeTag(historyId: string, tag: string): void
  getAllTags(): MemoTagCount[]
  searchByTag(params: MemoTagSearchParams): HistoryListPage
  exportMarkdown: typeof exportMarkdown
}

const memoService: MemoService = { getTagsForEntry, addTag, removeTag, getAllTags, searchByTag, exportMarkdown }

export function getMemoService(): MemoService {
  return memoService
}

function getTagsForEntry(historyId: string): MemoTag[] {
  return getDatabase()
    .select()
    .from(memoTags)
    .where(eq(memoTags.historyId, historyId))
    .orderBy(desc(memoTags.createdAt))
    .all()
}

function addTag(historyId: string, tag: string): MemoTag {
  refuseUnusable(tag)
  const normalized = normalizeMemoTag(tag)
  const [added] = getDatabase()
    .insert(memoTags)
    .values({ id: randomUUID(), historyId, tag: normalized, createdAt: Date.now() })
    .onConflictDoNothing({ target: [memoTags.historyId, memoTags.tag] })
    .returning()
    .all()
  if (!added) {
    const message = `Tag "${normalized}" already exists for history ${historyId}`
    throw new VyraError(ErrorCode.MemoTagDuplicate, message)
  }
  syncQueue.pushOne('memo_tags', memoTagKey(historyId, normalized))
  log.info(`Tag added to history ${historyId}`)
  return added
}

function refuseUnusable(tag: string): void {
  const problem = validateMemoTag(tag)
  if (problem === 'empty') throw new VyraError(ErrorCode.ConfigInvalidValue, 'Memo tag is empty')
  if (problem === 'too-long') {
    const details = { field: 'tag', max: 80 }
    throw new VyraError(ErrorCode.ConfigInvalidValue, 'Memo tag is too long (max 80 characters)', details)
  }
}

function removeTag(historyId: string, tag: string): void {
  const normalized = normalizeMemoTag(tag)
  const named = and(eq(memoTags.historyId, historyId), eq(memoTags.tag, normalized))
  if (getDatabase().delete(memoTags).where(named).run().changes === 0) {
    throw new VyraError(ErrorCode.MemoTagNotFound, `Tag "${normalized}" not found for history ${historyId}`)
  }
  syncQueue.pushDelete('memo_tags', memoTagKey(historyId, normalized))
  log.info(`Tag removed from history ${historyId}`)
}

function getAllTags(): MemoTagCount[] {
  return getDatabase()
    .select({ tag: memoTags.tag, count: count() })
    .from(memoTags)
    .groupBy(memoTags.tag)
    .orderBy(desc(count()))
    .all()
}

function searchByTag({ tag, page, pageSize }: MemoTagSearchParams): HistoryListPage {
  return readPage(carriesTag(tag), page, pageSize)
}
