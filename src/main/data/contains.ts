import { type Column, or, type SQL, sql } from 'drizzle-orm'
import { sameLetters } from '../../shared/texts/same-letters.ts'
import { getDatabase } from './database.ts'
import { hasAllFtsTables, type SearchedTable, searchedTexts } from './search-index.ts'

/** Shorter texts are in no index, and those of a whole pasted record would take long to look up. */
const INDEXED_LENGTHS = { least: 3, most: 2000 }

/** The one "contains" match of the local data, on any of the columns: in either case, with accents or without. */
export function anyContains(text: string, columns: Column[]): SQL | undefined {
  return or(...columns.map((column) => sql`instr(same_letters(${column}), ${sameLetters(text)}) > 0`))
}

/** The same for rows with long texts, which have search tables: the numbers of those that hold all that is wanted. */
export function findRows(table: SearchedTable, wanted: readonly string[]): number[] {
  const { $client } = getDatabase()
  const hasIndex = hasAllFtsTables($client)
  const isIndexed = (text: string) => {
    const { length } = [...text]
    return hasIndex && length >= INDEXED_LENGTHS.least && length <= INDEXED_LENGTHS.most && !text.includes('\0')
  }
  const texts = wanted.map(sameLetters)
  const phrases = texts.filter(isIndexed).map((text) => `"${text.replaceAll('"', '""')}"`)
  const others = texts.filter((text) => !isIndexed(text))
  const conditions = others.map(() => 'instr(search_text, ?) > 0')
  if (phrases.length > 0) conditions.push('search_text MATCH ?')
  return $client
    .prepare<string[], number>(
      `SELECT rowid FROM ${hasIndex ? `${table}_fts` : `(${searchedTexts(table)})`} WHERE ${conditions.join(' AND ')}`,
    )
    .pluck()
    .all(...others, ...(phrases.length > 0 ? [phrases.join(' AND ')] : []))
}

/** "+" has the rows read in the order that is asked for, which is quicker than to sort thousands of them. */
export function isAmong(table: SearchedTable, rows: readonly number[]): SQL {
  return sql`+${sql.raw(table)}.rowid IN (SELECT value FROM json_each(${JSON.stringify(rows)}))`
}
