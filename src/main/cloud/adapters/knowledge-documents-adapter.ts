import { getDatabase } from '../../data/database.ts'
import { ragDocuments } from '../../data/tables.ts'
import { getRAGService } from '../../knowledge/rag-service.ts'
import { pendingOp } from '../outbox.ts'
import type { RemoteRow } from '../remote-port.ts'
import { assertCurrent } from '../sync-errors.ts'
import type { PushOutcome, SyncContext, TableAdapter } from '../sync-types.ts'
import { hasRow, readRows } from './local-rows.ts'
import { deleteRemote, outcomeOf } from './upload.ts'
import { int, iso, isUuid, ms, num, oneOf, str } from './values.ts'

const KNOWLEDGE_TYPES = ['txt', 'md', 'pdf', 'docx'] as const
const TITLE_LENGTH = 300
const CHUNK_BATCH = 200

/** Only the texts travel: each device, and the server, embeds them with its own model. */
export const knowledgeDocumentsAdapter: TableAdapter = {
  entity: 'knowledge_documents',
  pull: { columns: 'id,title,file_name,file_type,chunk_count,created_at,updated_at' },
  listLocalVersions: () =>
    getDatabase()
      .select({ id: ragDocuments.id, updatedAt: ragDocuments.addedAt })
      .from(ragDocuments)
      .all()
      .filter(({ id }) => isUuid(id)),
  hasLocal: (id) => hasRow(ragDocuments, id),
  async push(context, ids) {
    const outcomes: PushOutcome[] = []
    for (const id of ids) outcomes.push({ id, error: await outcomeOf(() => pushKnowledgeDocument(context, id)) })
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
    if (pendingOp('knowledge_documents', id)) return false
    return getRAGService().applyRemoteDocument({
      id,
      fileName: str(row.file_name) ?? str(row.title) ?? 'document',
      fileType: oneOf(row.file_type, KNOWLEDGE_TYPES) ?? 'txt',
      chunks,
      addedAt: ms(row.created_at, Date.now()),
    })
  },
  deleteLocal: (id) => getRAGService().removeRemote(id),
}

/** What is cut off half-way is replaced as a whole by the next try. */
async function pushKnowledgeDocument({ remote, userId }: SyncContext, id: string): Promise<void> {
  const [document] = readRows(ragDocuments, [id])
  const chunks = document ? getRAGService().getStoredChunks(id) : []
  if (!document || chunks.length === 0) return
  const row: RemoteRow = {
    id,
    user_id: userId,
    title: document.fileName.slice(0, TITLE_LENGTH),
    file_name: document.fileName,
    file_type: document.fileType,
    chunk_count: chunks.length,
    indexed: false,
    indexed_at: null,
    created_at: iso(document.addedAt),
  }
  // First, or another device that hears of the new row may still find the old texts, and take them for the new.
  await remote.deleteChildren('knowledge_chunks', 'document_id', id)
  await remote.upsert('knowledge_documents', [row])
  const rows = chunks.map((content, index) => ({ document_id: id, chunk_index: index, content }))
  for (let start = 0; start < rows.length; start += CHUNK_BATCH) {
    await remote.insert('knowledge_chunks', rows.slice(start, start + CHUNK_BATCH))
  }
  // The server's own search does without them until somebody asks again.
  await outcomeOf(() => remote.invokeFunction('embed-chunks', { document_id: id }))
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
