import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { asc, count, countDistinct, eq, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import type { RagDocument } from '../../shared/knowledge/knowledge-state.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { type AccountDatabase, emptyWriteAheadLog, getDatabase, onDatabaseStale } from '../data/database.ts'
import { ragChunks, ragDocuments } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { type EmbeddedChunk, normOf } from './ranking.ts'
import { decodeFloat32Buffer, encodeFloat32Buffer } from './vectors.ts'

const log = getLogger('SqliteChunkStore')
const MAX_TURN_MS = 5
const VECTORS_TOGETHER = 256

export interface RagChunk {
  id: string
  content: string
  isEmbedded: boolean
}

/** Every question compares all vectors. They go with their database, so that none answers for another account. */
const embeddedChunks = new WeakMap<AccountDatabase, Map<string, Promise<EmbeddedChunk[]>>>()
onDatabaseStale((database) => embeddedChunks.delete(database))

function forgetVectors(documentId: string): void {
  embeddedChunks.get(getDatabase())?.delete(documentId)
}

/** The documents and their passages in the open account's database. */
export class SqliteChunkStore {
  /** Either all of the work is kept or nothing. */
  atOnce<Answer>(work: () => Answer): Answer {
    return getDatabase().transaction(work)
  }

  listDocuments(): RagDocument[] {
    return getDatabase().select().from(ragDocuments).all()
  }

  getDocument(id: string): RagDocument | undefined {
    return getDatabase().select().from(ragDocuments).where(eq(ragDocuments.id, id)).get()
  }

  insertDocument(document: RagDocument): void {
    getDatabase().insert(ragDocuments).values(document).run()
  }

  updateDocument(id: string, patch: Partial<Pick<RagDocument, 'chunkCount' | 'indexed' | 'indexedAt'>>): void {
    getDatabase().update(ragDocuments).set(patch).where(eq(ragDocuments.id, id)).run()
  }

  /** It is gone at once. Its passages follow in short turns: megabytes of vectors would hold up the hotkeys. */
  removeDocument(id: string): boolean {
    const wasThere = getDatabase().delete(ragDocuments).where(eq(ragDocuments.id, id)).run().changes > 0
    forgetVectors(id)
    startClearing()
    return wasThere
  }

  /** Rows are written over, which takes half as long as deleting and inserting them. */
  replaceChunks(documentId: string, texts: readonly string[]): void {
    try {
      const { $client } = getDatabase()
      const rewrite = $client.prepare(
        `UPDATE rag_chunks SET content = ?, embedding = '', embedding_blob = NULL, chunk_index = ? WHERE rowid = ?`,
      )
      const insert = $client.prepare(
        `INSERT INTO rag_chunks (content, chunk_index, id, document_id, embedding) VALUES (?, ?, ?, ?, '')`,
      )
      const remove = $client.prepare('DELETE FROM rag_chunks WHERE rowid = ?')
      this.atOnce(() => {
        const rowIds = rowIdsOf($client, documentId)
        for (const [index, text] of texts.entries()) {
          if (index < rowIds.length) rewrite.run(text, index, rowIds[index])
          else insert.run(text, index, randomUUID(), documentId)
        }
        for (const rowId of rowIds.slice(texts.length)) remove.run(rowId)
      })
    } finally {
      forgetVectors(documentId)
    }
  }

  listChunks(documentId: string): RagChunk[] {
    const { id, content, embedding } = ragChunks
    const isEmbedded = sql`octet_length(${embedding}) > 0`.mapWith(Boolean)
    return getDatabase()
      .select({ id, content, isEmbedded })
      .from(ragChunks)
      .where(eq(ragChunks.documentId, documentId))
      .orderBy(asc(ragChunks.chunkIndex))
      .all()
  }

  setEmbedding(documentId: string, chunkId: string, vector: readonly number[]): void {
    try {
      getDatabase()
        .update(ragChunks)
        .set({ embedding: JSON.stringify(vector), embeddingBlob: encodeFloat32Buffer(vector) })
        .where(eq(ragChunks.id, chunkId))
        .run()
    } finally {
      forgetVectors(documentId)
    }
  }

  /**
   * Before a large document is replaced: overwriting megabytes of vectors in one go would hold up
   * the hotkeys. Ends early when another account is opened.
   */
  async dropVectors(documentId: string): Promise<void> {
    const { $client } = getDatabase()
    const drop = $client.prepare(`UPDATE rag_chunks SET embedding = '', embedding_blob = NULL
      WHERE rowid = ? AND document_id = ?`)
    await inShortTurns($client, rowIdsOf($client, documentId), (rowId) => drop.run(rowId, documentId))
  }

  /** Of all documents of the account that is open at the call. */
  async listEmbeddedChunks(): Promise<EmbeddedChunk[]> {
    const database = getDatabase()
    const ofDatabase = embeddedChunks.get(database) ?? new Map<string, Promise<EmbeddedChunk[]>>()
    embeddedChunks.set(database, ofDatabase)
    const all: EmbeddedChunk[][] = []
    for (const { id } of this.listDocuments()) {
      const chunks = ofDatabase.get(id) ?? readEmbeddedChunks(database, id)
      ofDatabase.set(id, chunks)
      try {
        all.push(await chunks)
      } catch (thrown) {
        // The next question reads them again.
        if (ofDatabase.get(id) === chunks) ofDatabase.delete(id)
        throw thrown
      }
    }
    return all.flat()
  }

  counts(): { documentCount: number; totalChunks: number } {
    const rows = getDatabase()
      .select({ documentCount: countDistinct(ragDocuments.id), totalChunks: count(ragChunks.id) })
      .from(ragDocuments)
      .leftJoin(ragChunks, eq(ragChunks.documentId, ragDocuments.id))
    return rows.get() ?? { documentCount: 0, totalChunks: 0 }
  }
}

/** Clears what a removal left behind when the program ended, now and for each account to come. */
export function finishDocumentRemovals(): void {
  onAccountScopeChanged(startClearing)
  startClearing()
}

function startClearing(): void {
  clearRemovedChunks().catch((thrown) => log.warn(`Passages of removed documents kept: ${causeOf(thrown)}`))
}

async function clearRemovedChunks(): Promise<void> {
  const { $client } = getDatabase()
  // The removal may be a part of a larger transaction.
  await nextTurn()
  if (!$client.open) return
  const isLeft = 'NOT EXISTS (SELECT 1 FROM rag_documents WHERE rag_documents.id = document_id)'
  const rowIds = $client.prepare(`SELECT rowid FROM rag_chunks WHERE ${isLeft}`).pluck().all()
  if (rowIds.length === 0) return
  // The same document may have come back from another device meanwhile.
  const remove = $client.prepare(`DELETE FROM rag_chunks WHERE rowid = ? AND ${isLeft}`)
  await inShortTurns($client, rowIds, (rowId) => remove.run(rowId))
  if ($client.open) emptyWriteAheadLog()
}

type Connection = AccountDatabase['$client']
type EmbeddedRow = [content: string, json: string, blob: Buffer | null]

async function readEmbeddedChunks({ $client }: AccountDatabase, documentId: string): Promise<EmbeddedChunk[]> {
  // The JSON text is several times as long as the blob and only read where that is of no use.
  const row = $client
    .prepare<unknown[], EmbeddedRow>(
      `SELECT content, iif(length(embedding_blob) >= 4 AND length(embedding_blob) % 4 = 0, '', embedding), embedding_blob
       FROM rag_chunks WHERE rowid = ? AND document_id = ? AND (octet_length(embedding) > 0 OR embedding_blob IS NOT NULL)`,
    )
    .raw()
  const chunks: EmbeddedChunk[] = []
  const rowIds = rowIdsOf($client, documentId)
  const keep = vectorKeeper(rowIds.length)
  await inShortTurns($client, rowIds, (rowId) => {
    const [content = '', json = '', blob = null] = row.get(rowId, documentId) ?? []
    const vector = decodeFloat32Buffer(blob, json)
    if (vector) chunks.push({ documentId, content, vector: keep(vector), norm: normOf(vector) })
  })
  return chunks
}

/** Keeps many vectors in one piece of memory: thousands of small ones make each garbage collection long. */
function vectorKeeper(count: number): (vector: Float32Array) => Float32Array {
  let room = new Float32Array()
  let left = count
  return (vector) => {
    if (room.length < vector.length) room = new Float32Array(vector.length * Math.min(left, VECTORS_TOGETHER))
    left--
    room.set(vector)
    const kept = room.subarray(0, vector.length)
    room = room.subarray(vector.length)
    return kept
  }
}

function rowIdsOf(connection: Connection, documentId: string): unknown[] {
  return connection.prepare('SELECT rowid FROM rag_chunks WHERE document_id = ?').pluck().all(documentId)
}

/** Gives way to others every few milliseconds. When the database closes meanwhile, nobody wants the rest. */
async function inShortTurns<Item>(connection: Connection, items: Item[], work: (item: Item) => void): Promise<void> {
  let startedAt = performance.now()
  for (const item of items) {
    if (performance.now() - startedAt > MAX_TURN_MS) {
      await nextTurn()
      if (!connection.open) return
      startedAt = performance.now()
    }
    work(item)
  }
}
