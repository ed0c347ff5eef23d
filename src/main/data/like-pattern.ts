import { type Column, or, type SQL, sql } from 'drizzle-orm'

/** "%" and "_" that a user types are to match themselves. */
function escapeLikePattern(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&')
}

function containsPattern(text: string): string {
  return `%${escapeLikePattern(text)}%`
}

/** The one "contains" match of the local data, on any of the columns; case is ignored for ASCII letters. */
export function anyContains(text: string, columns: Column[]): SQL | undefined {
  const pattern = containsPattern(text)
  return or(...columns.map((column) => sql`${column} LIKE ${pattern} ESCAPE '\\'`))
}
