import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { asc, count, eq, sql } from 'drizzle-orm'
import type { RagDocument } from '../../shared/knowledge/knowledge-state.ts'
import { type AccountDatabase, emptyWriteAheadLog, getDatabase, onDatabaseStale } from '../data/database.ts'
import { ragChunks, ragDocuments } from '../data/tables.ts'
import { type EmbeddedChunk, normOf } from './ranking.ts'
import { decodeFloat32Buffer, encodeFloat32Buffer } from './vectors.ts'

const MAX_TURN_MS = 5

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

  removeDocument(id: string): boolean {
    try {
      const wasThere = getDatabase().transaction((database) => {
        database.delete(ragChunks).where(eq(ragChunks.documentId, id)).run()
        return database.delete(ragDocuments).where(eq(ragDocuments.id, id)).run().changes > 0
      })
      if (wasThere) emptyWriteAheadLog()
      return wasThere
    } finally {
      forgetVectors(id)
    }
  }

  replaceChunks(documentId: string, texts: readonly string[]): void {
    try {
      getDatabase().transaction((database) => {
        database.delete(ragChunks).where(eq(ragChunks.documentId, documentId)).run()
        const insert = getDatabase().$client.prepare(
          `INSERT INTO rag_chunks (id, document_id, content, embedding, chunk_index) VALUES (?, ?, ?, '', ?)`,
        )
        for (const [index, text] of texts.entries()) insert.run(randomUUID(), documentId, text, index)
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
   * Before a large document is removed or replaced: overwriting megabytes of vectors in one go would hold up
   * the hotkeys. Ends early when another account is opened.
   */
  async dropVectors(documentId: string): Promise<void> {
    const { $client } = getDatabase()
    const drop = $client.prepare(`UPDATE rag_chunks SET embedding = '', embedding_blob = NULL WHERE rowid = ?`)
    await inShortTurns($client, rowIdsOf($client, documentId), (rowId) => drop.run(rowId))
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
      all.push(await chunks)
    }
    return all.flat()
  }

  counts(): { documentCount: number; totalChunks: number } {
    const rowsOf = (table: typeof ragDocuments | typeof ragChunks) =>
      getDatabase().select({ number: count() }).from(table).get()?.number ?? 0
    return { documentCount: rowsOf(ragDocuments), totalChunks: rowsOf(ragChunks) }
  }
}

type Connection = AccountDatabase['$client']
type EmbeddedRow = [content: string, json: string, blob: Buffer | null]

async function readEmbeddedChunks({ $client }: AccountDatabase, documentId: string): Promise<EmbeddedChunk[]> {
  // The JSON text is several times as long as the blob and only read where that is of no use.
  const row = $client
    .prepare<unknown[], EmbeddedRow>(
      `SELECT content, iif(length(embedding_blob) >= 4 AND length(embedding_blob) % 4 = 0, '', embedding), embedding_blob
       FROM rag_chunks WHERE rowid = ? AND (octet_length(embedding) > 0 OR embedding_blob IS NOT NULL)`,
    )
    .raw()
  const chunks: EmbeddedChunk[] = []
  await inShortTurns($client, rowIdsOf($client, documentId), (rowId) => {
    const [content = '', json = '', blob = null] = row.get(rowId) ?? []
    const vector = decodeFloat32Buffer(blob, json)
    if (vector) chunks.push({ documentId, content, vector, norm: normOf(vector) })
  })
  return chunks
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
