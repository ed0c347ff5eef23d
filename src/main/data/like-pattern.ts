import { and, type Column, or, type SQL, sql } from 'drizzle-orm'
import { waysToWrite } from '../../shared/texts/same-letters.ts'

/** "%" and "_" that a user types are to match themselves. */
function escapeLikePattern(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&')
}

/** In bytes. The database refuses longer patterns, as a pasted transcript would make. */
const PATTERN_LIMIT = 50_000

function containsPattern(text: string): string {
  return `%${escapeLikePattern(text)}%`
}

/** The one "contains" match of the local data, on any of the columns, in the usual capitals. */
export function anyContains(text: string, columns: Column[]): SQL | undefined {
  return or(...waysToWrite(text).flatMap((written) => columns.map((column) => contains(written, column))))
}

/** All of the texts, each on any of the columns. */
export function allContained(texts: readonly string[], columns: Column[]): SQL | undefined {
  return and(...texts.map((text) => anyContains(text, columns)))
}

function contains(text: string, column: Column): SQL {
  const pattern = containsPattern(text)
  const isTooLong = new TextEncoder().encode(pattern).length > PATTERN_LIMIT
  return isTooLong ? sql`instr(lower(${column}), lower(${text})) > 0` : sql`${column} LIKE ${pattern} ESCAPE '\\'`
}
