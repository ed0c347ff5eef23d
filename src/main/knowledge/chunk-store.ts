import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { count, countDistinct, eq } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import type { RagDocument, RagSearchResult } from '../../shared/knowledge/knowledge-state.ts'
import { searchWords } from '../../shared/knowledge/search-words.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import {
  type AccountDatabase,
  emptyWriteAheadLog,
  getDatabase,
  isDatabaseOpen,
  onDatabaseStale,
} from '../data/database.ts'
import { prepared } from '../data/prepared.ts'
import { ragChunks, ragDocuments } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { takeShortTurns } from '../system/short-turns.ts'
import { decodeFloat32Buffer, packVector } from './vectors.ts'

const log = getLogger('SqliteChunkStore')
const VECTORS_TOGETHER = 256
const MOST_FOUND = 50
const MOST_WEIGHED = 3000
/** Early versions knew no other, and kept its vectors beside the texts. */
const EARLY_MODEL = 'nomic-embed-text'
const HAS_EARLY_VECTOR = '(octet_length(embedding) > 0 OR embedding_blob IS NOT NULL)'

interface RagChunk {
  id: string
  content: string
  /** The one that made its vector; null while it has none. */
  model: string | null
}

/** A passage as far as it is needed to compare it with a question. */
export interface EmbeddedChunk {
  id: string
  documentId: string
  model: string
  vector: Int8Array
}

/** Every question compares all vectors. They go with their database, so that none answers for another account. */
const embeddedChunks = new WeakMap<AccountDatabase, Map<string, Promise<EmbeddedChunk[]>>>()
onDatabaseStale((database) => embeddedChunks.delete(database))

function invalidateEmbeddedChunksCache(documentId: string): void {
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
    invalidateEmbeddedChunksCache(id)
    startClearing()
    return wasThere
  }

  /** What the passages before were found by follows in short turns, as at a removal. */
  replaceChunks(documentId: string, texts: readonly string[]): void {
    try {
      const { $client } = getDatabase()
      const insert = $client.prepare(
        `INSERT INTO rag_chunks (content, chunk_index, id, document_id, embedding) VALUES (?, ?, ?, ?, '')`,
      )
      this.atOnce(() => {
        $client.prepare('DELETE FROM rag_chunks WHERE document_id = ?').run(documentId)
        for (const [index, text] of texts.entries()) insert.run(text, index, randomUUID(), documentId)
      })
    } finally {
      invalidateEmbeddedChunksCache(documentId)
      startClearing()
    }
  }

  listChunks(documentId: string): RagChunk[] {
    return getDatabase()
      .$client.prepare<[string, string], RagChunk>(
        `SELECT rag_chunks.id, content, coalesce(model, iif(${HAS_EARLY_VECTOR}, ?, NULL)) AS model
         FROM rag_chunks LEFT JOIN rag_vectors ON chunk_id = rag_chunks.id
         WHERE rag_chunks.document_id = ? ORDER BY chunk_index`,
      )
      .all(EARLY_MODEL, documentId)
  }

  setEmbedding(documentId: string, { id, content }: RagChunk, model: string, vector: readonly number[]): void {
    const { $client } = getDatabase()
    try {
      this.atOnce(() => {
        const row = $client
          .prepare(
            `INSERT INTO rag_vectors (chunk_id, document_id, model, vector) VALUES (?, ?, ?, ?)
             ON CONFLICT (chunk_id) DO UPDATE SET model = excluded.model, vector = excluded.vector RETURNING id`,
          )
          .pluck()
          .get(id, documentId, model, Buffer.from(packVector(vector).buffer))
        if (!$client.prepare('SELECT 1 FROM rag_words WHERE rowid = ?').get(row)) {
          $client.prepare('INSERT INTO rag_words (rowid, words) VALUES (?, ?)').run(row, searchWords(content).join(' '))
        }
        $client
          .prepare(`UPDATE rag_chunks SET embedding = '', embedding_blob = NULL WHERE id = ? AND ${HAS_EARLY_VECTOR}`)
          .run(id)
      })
    } finally {
      invalidateEmbeddedChunksCache(documentId)
    }
  }

  /** Before a document with megabytes of early vectors is replaced, which in one go would hold up the hotkeys. */
  async dropEarlyVectors(documentId: string): Promise<void> {
    const { $client } = getDatabase()
    const drop = $client.prepare(`UPDATE rag_chunks SET embedding = '', embedding_blob = NULL WHERE rowid = ?`)
    const rowIds = $client.prepare(`SELECT rowid FROM rag_chunks WHERE document_id = ? AND ${HAS_EARLY_VECTOR}`).pluck()
    await inShortTurns($client, rowIds.all(documentId), (rowId) => drop.run(rowId))
  }

  /** The passages in which a question's rarer words stand, the best first. */
  findByWords(question: string): string[] {
    const words = [...new Set(searchWords(question))]
      .map((word) => ({ word, found: this.#countPassages(word) }))
      .toSorted((one, other) => one.found - other.found)
    // What stands in thousands of passages tells them apart no more than it is worth to weigh them all.
    let weighed = 0
    const telling = words.filter(({ found }) => {
      weighed += found
      return found > 0 && weighed < MOST_WEIGHED
    })
    if (telling.length === 0) return []
    return getDatabase()
      .$client.prepare<[string, number], string>(
        `SELECT chunk_id FROM rag_words JOIN rag_vectors ON id = rag_words.rowid WHERE rag_words MATCH ?
         ORDER BY rank LIMIT ?`,
      )
      .pluck()
      .all(telling.map(({ word }) => `"${word}"`).join(' OR '), MOST_FOUND)
  }

  /** In how many passages a word stands, as far as that matters. */
  #countPassages(word: string): number {
    const count = getDatabase()
      .$client.prepare('SELECT count(*) FROM (SELECT 1 FROM rag_words WHERE rag_words MATCH ? LIMIT ?)')
      .pluck()
    return Number(count.get(`"${word}"`, MOST_WEIGHED))
  }

  /** Nothing once its document is removed. */
  getPassage(chunkId: string): Omit<RagSearchResult, 'similarity'> | undefined {
    return getDatabase()
      .$client.prepare<[string], Omit<RagSearchResult, 'similarity'>>(
        `SELECT document_id AS documentId, file_name AS fileName, content
         FROM rag_chunks JOIN rag_documents ON rag_documents.id = document_id WHERE rag_chunks.id = ?`,
      )
      .get(chunkId)
  }

  /** Of all documents of the account that is open at the call. */
  async listEmbeddedChunks(): Promise<EmbeddedChunk[]> {
    const database = getDatabase()
    const ofDatabase = embeddedChunks.get(database) ?? new Map<string, Promise<EmbeddedChunk[]>>()
    embeddedChunks.set(database, ofDatabase)
    const all: EmbeddedChunk[][] = []
    const giveWay = takeShortTurns()
    for (const { id } of this.listDocuments()) {
      await giveWay()
      if (!database.$client.open) break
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

let isClearingPlanned = false

async function clearRemovedChunks(): Promise<void> {
  if (isClearingPlanned) return
  isClearingPlanned = true
  // The removal may be a part of a larger transaction, or one of many.
  await nextTurn()
  isClearingPlanned = false
  if (!isDatabaseOpen()) return
  const { $client } = getDatabase()
  const isLeft = 'NOT EXISTS (SELECT 1 FROM rag_documents WHERE rag_documents.id = document_id)'
  const chunks = $client.prepare(`SELECT rowid FROM rag_chunks WHERE ${isLeft}`).pluck().all()
  // The same document may have come back from another device meanwhile.
  const removeChunk = $client.prepare(`DELETE FROM rag_chunks WHERE rowid = ? AND ${isLeft}`)
  await inShortTurns($client, chunks, (rowId) => removeChunk.run(rowId))
  if (!$client.open) return
  const hasLost = 'NOT EXISTS (SELECT 1 FROM rag_chunks WHERE rag_chunks.id = chunk_id)'
  const lost = $client.prepare(`SELECT id FROM rag_vectors WHERE ${hasLost}`).pluck().all()
  const removeVector = $client.prepare('DELETE FROM rag_vectors WHERE id = ?')
  const removeWords = $client.prepare('DELETE FROM rag_words WHERE rowid = ?')
  const remove = $client.transaction((id: unknown) => {
    removeVector.run(id)
    removeWords.run(id)
  })
  await inShortTurns($client, lost, remove)
  if ($client.open && chunks.length + lost.length > 0) emptyWriteAheadLog()
}

type Connection = AccountDatabase['$client']

const nextVectors = prepared(({ $client }) =>
  $client
    .prepare<unknown[], [row: number, id: string, model: string, vector: Buffer]>(
      'SELECT id, chunk_id, model, vector FROM rag_vectors WHERE document_id = ? AND id > ? ORDER BY id LIMIT ?',
    )
    .raw(),
)

const earlyVectors = prepared(({ $client }) =>
  $client
    .prepare(
      `SELECT rowid FROM rag_chunks WHERE document_id = ? AND (${HAS_EARLY_VECTOR})
       AND NOT EXISTS (SELECT 1 FROM rag_vectors WHERE chunk_id = rag_chunks.id)`,
    )
    .pluck(),
)

async function readEmbeddedChunks({ $client }: AccountDatabase, documentId: string): Promise<EmbeddedChunk[]> {
  const chunks = await readEarlyVectors($client, documentId)
  if (!$client.open) return chunks
  const next = nextVectors()
  for (let last = 0; $client.open; ) {
    const rows = next.all(documentId, last, VECTORS_TOGETHER)
    // In one piece of memory: thousands of small ones make each garbage collection long.
    const room = new Int8Array(rows.reduce((sum, [, , , { length }]) => sum + length, 0))
    let start = 0
    for (const [row, id, model, vector] of rows) {
      room.set(vector, start)
      chunks.push({ id, documentId, model, vector: room.subarray(start, start + vector.length) })
      start += vector.length
      last = row
    }
    if (rows.length < VECTORS_TOGETHER) break
    await nextTurn()
  }
  return chunks
}

/** Until they are made anew, which happens in the background. */
async function readEarlyVectors(connection: Connection, documentId: string): Promise<EmbeddedChunk[]> {
  const rowIds = earlyVectors().all(documentId)
  if (rowIds.length === 0) return []
  // The JSON text is several times as long as the blob and only read where that is of no use.
  const row = connection
    .prepare<unknown[], [id: string, json: string, blob: Buffer | null]>(
      `SELECT id, iif(length(embedding_blob) >= 4 AND length(embedding_blob) % 4 = 0, '', embedding), embedding_blob
       FROM rag_chunks WHERE rowid = ?`,
    )
    .raw()
  const chunks: EmbeddedChunk[] = []
  await inShortTurns(connection, rowIds, (rowId) => {
    const [id = '', json = '', blob = null] = row.get(rowId) ?? []
    const vector = decodeFloat32Buffer(blob, json)
    if (vector) chunks.push({ id, documentId, model: EARLY_MODEL, vector: packVector(vector) })
  })
  return chunks
}

/** When the database closes meanwhile, nobody wants the rest. */
async function inShortTurns<Item>(connection: Connection, items: Item[], work: (item: Item) => void): Promise<void> {
  const giveWay = takeShortTurns()
  for (const item of items) {
    await giveWay()
    if (!connection.open) return
    work(item)
  }
}
