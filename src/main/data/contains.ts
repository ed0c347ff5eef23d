import { type Column, type SQL, sql } from 'drizzle-orm'
import { sameLetters } from '../../shared/texts/same-letters.ts'
import { getDatabase } from './database.ts'
import { hasAllFtsTables, type SearchedTable, searchedText } from './search-index.ts'

/** For short texts, such as words. SQLite itself knows no capitals but A to Z: "иван" would miss "Иван". */
export function contains(column: Column, text: string): SQL {
  getDatabase().$client.function('same_letters', { deterministic: true }, (value) => sameLetters(String(value)))
  return sql`same_letters(${column}) LIKE ${containsPattern(sameLetters(text))} ESCAPE '\\'`
}

/** "%" and "_" that a user types match themselves. */
function containsPattern(text: string): string {
  return `%${escapeLikePattern(text)}%`
}

function escapeLikePattern(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&')
}

/** The same for rows with long texts, which have search tables: the numbers of those that hold all that is wanted. */
export function findRows(table: SearchedTable, wanted: readonly string[]): number[] {
  const { $client } = getDatabase()
  const hasIndex = hasAllFtsTables($client)
  const searches = wanted.map((text) => {
    const phrase = hasIndex && toFtsTrigramPhrase(text)
    return phrase
      ? { rows: `${table}_fts WHERE search_text MATCH ?`, value: phrase }
      : { rows: `${table} WHERE ${searchedText(table)} LIKE ? ESCAPE '\\'`, value: containsPattern(text) }
  })
  return $client
    .prepare<string[], number>(searches.map(({ rows }) => `SELECT rowid FROM ${rows}`).join(' INTERSECT '))
    .pluck()
    .all(...searches.map(({ value }) => value))
}

/** Null for texts that the search tables can't find. */
function toFtsTrigramPhrase(text: string): string | null {
  return /^[^\0]{3,}$/u.test(text) ? `"${sameLetters(text).replaceAll('"', '""')}"` : null
}

/** "+" has the rows read in the order that is asked for, which is quicker than to sort thousands of them. */
export function isAmong(table: SearchedTable, rows: readonly number[]): SQL {
  return sql`+${sql.raw(table)}.rowid IN (SELECT value FROM json_each(${JSON.stringify(rows)}))`
}
