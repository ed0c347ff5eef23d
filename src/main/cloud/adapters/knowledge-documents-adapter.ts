import { KNOWLEDGE_FILE_TYPES } from '../../../shared/knowledge/knowledge-state.ts'
import { getDatabase } from '../../data/database.ts'
import { ragDocuments } from '../../data/tables.ts'
import { getRAGService } from '../../knowledge/rag-service.ts'
import { pendingOp } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent } from '../sync-errors.ts'
import type { PushOutcome, SyncContext, TableAdapter } from '../sync-types.ts'
import { beginning, choice, count, STAYS_HERE, textOr } from './columns.ts'
import { hasRow, readRows } from './local-rows.ts'
import { deleteRemote, outcomeOf, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'
import { int, isUuid, ms, num, oneOf, str } from './values.ts'

const TITLE_LENGTH = 300
const CHUNK_BATCH = 200

const rows = syncedRows<typeof ragDocuments.$inferSelect>(
  'knowledge_documents',
  {
    fileName: textOr('file_name', 'document'),
    filePath: STAYS_HERE,
    fileType: choice('file_type', KNOWLEDGE_FILE_TYPES, 'txt'),
    chunkCount: count('chunk_count'),
    indexed: STAYS_HERE,
    indexedAt: STAYS_HERE,
    addedAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(ragDocuments, ids),
)

/** Only the texts travel: each device, and the server, embeds them with its own model. */
export const knowledgeDocumentsAdapter: TableAdapter = {
  entity: 'knowledge_documents',
  rows,
  listLocalVersions: () =>
    getDatabase()
      .select({ id: ragDocuments.id, updatedAt: ragDocuments.addedAt })
      .from(ragDocuments)
      .all()
      .filter(({ id }) => isUuid(id)),
  hasLocal: (id) => hasRow(ragDocuments, id),
  async push(context, ids) {
    const outcomes: PushOutcome[] = []
    for (const id of ids) outcomes.push(...(await pushKnowledgeDocument(context, id)))
    return outcomes
  },
  pushDeletes: (context, ids) => deleteRemote(context, 'knowledge_documents', ids),
  async applyRemote(row, context) {
    const { id } = row
    if (!isUuid(id)) return false
    const chunks = completeKnowledgeChunks(await readChunks(context, id), num(row.chunk_count))
    assertCurrent(context)
    // Another device is still sending it, or was cut off.
    if (!chunks) return 'deferred'
    // Its texts go together: those that wait here are sent later.
    if (pendingOp('knowledge_documents', id)) return false
    return getRAGService().applyRemoteDocument({
      id,
      fileName: str(row.file_name) ?? str(row.title) ?? 'document',
      fileType: oneOf(row.file_type, KNOWLEDGE_FILE_TYPES) ?? 'txt',
      chunks,
      addedAt: ms(row.created_at, Date.now()),
    })
  },
  deleteLocal: (id) => getRAGService().removeRemote(id),
}

/** What is cut off half-way is replaced as a whole by the next try. */
async function pushKnowledgeDocument(context: SyncContext, id: string): Promise<PushOutcome[]> {
  const { remote } = context
  const texts = getRAGService().getStoredChunks(id)
  if (texts.length === 0) return [{ id, error: null }]
  const removeChunks = () => remote.deleteChildren('knowledge_chunks', 'document_id', id)
  // First, or another device that hears of the new row may still find the old texts, and take them for the new.
  const error = await outcomeOf(removeChunks)
  if (error) return [{ id, error }]
  return sendRows(context, rows, [id], {
    // The row tells other devices of the new texts, whatever it says itself.
    also: ({ fileName }) => ({
      title: fileName.slice(0, TITLE_LENGTH),
      chunk_count: texts.length,
      indexed: false,
      indexed_at: null,
    }),
    async follow() {
      await removeChunks()
      const chunks = texts.map((content, index) => ({ document_id: id, chunk_index: index, content }))
      for (let start = 0; start < chunks.length; start += CHUNK_BATCH) {
        await remote.insert('knowledge_chunks', chunks.slice(start, start + CHUNK_BATCH))
      }
      // The server's own search does without them until somebody asks again.
      await outcomeOf(() => remote.invokeFunction('embed-chunks', { document_id: id }))
    },
  })
}

/** Until nothing follows: the server may answer fewer rows than there are. */
async function readChunks({ remote }: SyncContext, documentId: string): Promise<RemoteRow[]> {
  const rows: RemoteRow[] = []
  for (let from = 0; ; ) {
    const page = await remote.selectChildren({
      table: 'knowledge_chunks',
      parentColumn: 'document_id',
      parentId: documentId,
      columns: 'chunk_index,content',
      orderBy: 'chunk_index',
      from,
    })
    rows.push(...page)
    const last = int(page.at(-1)?.chunk_index)
    if (last === null || last < from) return rows
    from = last + 1
  }
}

/** The texts in their order, or null while one is missing. */
function completeKnowledgeChunks(rows: readonly RemoteRow[], expected: number | null): string[] | null {
  if (rows.length === 0 || (expected !== null && rows.length !== expected)) return null
  const texts = new Map(rows.map((row) => [num(row.chunk_index), str(row.content)]))
  const ordered = rows.map((_, index) => texts.get(index))
  return ordered.every((text) => typeof text === 'string') ? ordered : null
}
