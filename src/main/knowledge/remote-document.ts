import type { RagDocument } from '../../shared/knowledge/knowledge-state.ts'

export interface RemoteKnowledgeDocument extends Pick<RagDocument, 'id' | 'fileName' | 'fileType' | 'addedAt'> {
  /** The texts of its passages in their order. */
  chunks: string[]
}

/**
 * The passages to store for a document that came from another device, or null when the copy here stays as it
 * is: an empty one says nothing, and an equal one is usually the echo of this device's own upload.
 */
export function planRemoteDocument(remote: readonly string[], local: readonly string[] | undefined): string[] | null {
  const usable = usableChunks(remote)
  if (usable.length === 0 || (local && sameChunks(usable, usableChunks(local)))) return null
  return usable
}

function usableChunks(chunks: readonly string[]): string[] {
  return chunks.filter((chunk) => chunk.trim() !== '')
}

function sameChunks(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((chunk, index) => chunk === other[index])
}
