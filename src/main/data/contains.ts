import { type Column, type SQL, sql } from 'drizzle-orm'
import { sameLetters } from '../../shared/texts/same-letters.ts'
import { getDatabase } from './database.ts'
import { hasAllFtsTables, type SearchedTable, searchedText } from './search-index.ts'

/** The search tables find no shorter texts. */
const INDEXED = /^[^\0]{3,}$/u

/** For short texts, such as words: in either case, with accents or without. */
export function contains(column: Column, text: string): SQL {
  getDatabase().$client.function('same_letters', { deterministic: true }, (value) => sameLetters(String(value)))
  return sql`instr(same_letters(${column}), ${sameLetters(text)}) > 0`
}

/** For rows with long texts, which have search tables: the numbers of those that hold all that is wanted. */
export function findRows(table: SearchedTable, wanted: readonly string[]): number[] {
  const { $client } = getDatabase()
  const hasIndex = hasAllFtsTables($client)
  const indexed = wanted.filter((text) => hasIndex && INDEXED.test(text))
  const others = wanted.filter((text) => !indexed.includes(text))
  const searches = indexed.map(() => `SELECT rowid FROM ${table}_fts WHERE search_text MATCH ?`)
  if (others.length > 0) {
    const conditions = others.map(() => `${searchedText(table)} LIKE ? ESCAPE '\\'`)
    searches.push(`SELECT rowid FROM ${table} WHERE ${conditions.join(' AND ')}`)
  }
  const find = $client.prepare<string[], number>(searches.join(' INTERSECT '))
  return find.pluck().all(...indexed.map(toFtsTrigramPhrase), ...others.map(containsPattern))
}

/** As it is typed, for the search tables of earlier versions, or without accents. */
function toFtsTrigramPhrase(text: string): string {
  const ways = new Set([text.toLowerCase(), sameLetters(text)])
  return [...ways].map((way) => `"${way.replaceAll('"', '""')}"`).join(' OR ')
}

/** "%" and "_" that a user types match themselves. */
function containsPattern(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`
}

/** "+" has the rows read in the order that is asked for, which is quicker than to sort thousands of them. */
export function isAmong(table: SearchedTable, rows: readonly number[]): SQL {
  return sql`+${sql.raw(table)}.rowid IN (SELECT value FROM json_each(${JSON.stringify(rows)}))`
}
