import { desc } from 'drizzle-orm'
import type { GraphNode } from '../../shared/typing/personal/related-sentences.ts'
import { getDatabase } from '../data/database.ts'
import { personalPhrases } from '../data/tables.ts'

/** The sentences that were used last. */
export function readRecentNodes(limit: number): GraphNode[] {
  return getDatabase()
    .select({
      text: personalPhrases.phrase,
      terms: personalPhrases.terms,
      count: personalPhrases.count,
      lastUsedAt: personalPhrases.lastUsedAt,
      appName: personalPhrases.appName,
    })
    .from(personalPhrases)
    .orderBy(desc(personalPhrases.lastUsedAt))
    .limit(limit)
    .all()
    .map((row) => ({ ...row, terms: parseTerms(row.terms) }))
}

export function parseTerms(stored: string | null): string[] {
  try {
    const terms: unknown = JSON.parse(stored || '[]')
    return Array.isArray(terms) ? terms.filter((term) => typeof term === 'string') : []
  } catch {
    return []
  }
}
