import { randomUUID } from 'node:crypto'
import { asc, eq } from 'drizzle-orm'
import { announceStale, getDatabase } from '../../data/database.ts'
import { ragChunks, ragDocuments } from '../../data/tables.ts'

export interface RemoteKnowledgeDocument {
  id: string
  fileName: string
  fileType: (typeof ragDocuments.$inferSelect)['fileType']
  chunks: string[]
  addedAt: number
}

export function getStoredChunks(documentId: string): string[] {
  return getDatabase()
    .select({ content: ragChunks.content })
    .from(ragChunks)
    .where(eq(ragChunks.documentId, documentId))
    .orderBy(asc(ragChunks.chunkIndex))
    .all()
    .map(({ content }) => content)
}

export function applyRemoteDocument({ id, fileName, fileType, chunks, addedAt }: RemoteKnowledgeDocument): boolean {
  const texts = chunks.filter((chunk) => chunk.trim() !== '')
  if (texts.length === 0 || texts.join('\0') === getStoredChunks(id).join('\0')) return false
  getDatabase().transaction((database) => {
    const state = { chunkCount: texts.length, indexed: false, indexedAt: null }
    database
      .insert(ragDocuments)
      .values({ id, fileName, filePath: '', fileType, addedAt, ...state })
      .onConflictDoUpdate({ target: ragDocuments.id, set: state })
      .run()
    database.delete(ragChunks).where(eq(ragChunks.documentId, id)).run()
    for (const [chunkIndex, content] of texts.entries()) {
      database.insert(ragChunks).values({ id: randomUUID(), documentId: id, content, embedding: '', chunkIndex }).run()
    }
  })
  announceStale(getDatabase())
  return true
}

export function removeRemoteDocument(id: string): boolean {
  return getDatabase().transaction((database) => {
    database.delete(ragChunks).where(eq(ragChunks.documentId, id)).run()
    return database.delete(ragDocuments).where(eq(ragDocuments.id, id)).run().changes > 0
  })
}
