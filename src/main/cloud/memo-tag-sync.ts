import { randomUUID } from 'node:crypto'
import { eq } from 'drizzle-orm'
import { memoTagKey, normalizeMemoTag } from '../../shared/records/memo-tag.ts'
import { getDatabase } from '../data/database.ts'
import { history, memoTags } from '../data/tables.ts'
import { hasRow } from './adapters/local-rows.ts'
import { outcomeOf } from './adapters/send-rows.ts'
import { isUuid } from './adapters/values.ts'
import { readPages } from './cursor.ts'
import type { SyncRemote } from './remote-port.ts'
import type { PushOutcome, SyncContext } from './sync-types.ts'

/**
 * Tags are synced as a set of keys and not as rows: every device gives the same tag an id of its own.
 * A key names the entry and the tag's one written form.
 */

const PAGE_SIZE = 1000

interface TagKey {
  historyId: string
  tag: string
}

function parseMemoTagKey(key: string): TagKey | null {
  const separator = key.indexOf('|')
  const historyId = key.slice(0, separator)
  const tag = key.slice(separator + 1)
  return separator > 0 && isUuid(historyId) && tag ? { historyId, tag } : null
}

export function pushMemoTagAdds(context: SyncContext, keys: readonly string[]): Promise<PushOutcome[]> {
  return pushEach(keys, async (key) => {
    if (hasLocalTag(key)) await callTagFunction(context, 'mobile_add_memo_tag_v1', key)
  })
}

/** A tag that was put back before its removal was sent is there to stay. */
export function pushMemoTagRemovals(context: SyncContext, keys: readonly string[]): Promise<PushOutcome[]> {
  return pushEach(keys, (key) =>
    callTagFunction(context, hasLocalTag(key) ? 'mobile_add_memo_tag_v1' : 'mobile_remove_memo_tag_v1', key),
  )
}

async function pushEach(keys: readonly string[], push: (key: TagKey) => Promise<void>): Promise<PushOutcome[]> {
  const outcomes: PushOutcome[] = []
  for (const id of keys) {
    const key = parseMemoTagKey(id)
    outcomes.push({ id, error: key && (await outcomeOf(() => push(key))) })
  }
  return outcomes
}

async function callTagFunction({ remote }: SyncContext, name: string, { historyId, tag }: TagKey): Promise<void> {
  await remote.rpc(name, { p_history_id: historyId, p_tag: tag })
}

function hasLocalTag({ historyId, tag }: TagKey): boolean {
  const tags = getDatabase().select({ tag: memoTags.tag }).from(memoTags).where(eq(memoTags.historyId, historyId)).all()
  return tags.some((local) => normalizeMemoTag(local.tag) === tag)
}

export function listLocalMemoTagKeys(): Set<string> {
  return new Set(localTags().keys())
}

/** The local row of each key. */
function localTags(): Map<string, string> {
  const rows = getDatabase().select().from(memoTags).all()
  return new Map(rows.map(({ id, historyId, tag }) => [memoTagKey(historyId, tag), id]))
}

export async function fetchRemoteMemoTagKeys(remote: SyncRemote, userId: string): Promise<Set<string>> {
  const keys = new Set<string>()
  const pages = readPages(remote, {
    table: 'memo_tags',
    userId,
    cursorColumn: 'created_at',
    limit: PAGE_SIZE,
    columns: 'id,history_id,normalized_tag,tag,created_at',
  })
  for await (const page of pages) {
    for (const { history_id: historyId, normalized_tag: normalized, tag } of page) {
      const text = typeof normalized === 'string' ? normalized : tag
      if (isUuid(historyId) && typeof text === 'string') keys.add(memoTagKey(historyId, text))
    }
  }
  return keys
}

/**
 * Makes the local tags those of the server, but for the ones whose change still waits: also a tag that was taken
 * off and put on again, which waits as a removal. Answers how many changed.
 */
export function reconcileMemoTags(
  remoteKeys: ReadonlySet<string>,
  pending: ReadonlyMap<string, unknown>,
  now: number,
): number {
  const local = localTags()
  let changes = 0
  for (const key of remoteKeys) {
    const parsed = local.has(key) || pending.has(key) ? null : parseMemoTagKey(key)
    if (!parsed || !hasRow(history, parsed.historyId)) continue
    getDatabase()
      .insert(memoTags)
      .values({ id: randomUUID(), ...parsed, createdAt: now })
      .onConflictDoNothing()
      .run()
    changes++
  }
  for (const [key, id] of local) {
    if (remoteKeys.has(key) || pending.has(key)) continue
    getDatabase().delete(memoTags).where(eq(memoTags.id, id)).run()
    changes++
  }
  return changes
}
