import { and, type Column, or, type SQL, sql } from 'drizzle-orm'
import { sameLetters, variantsOf } from '../../shared/texts/same-letters.ts'

/** In bytes. The database refuses longer patterns, as a pasted transcript would make. */
const PATTERN_LIMIT = 50_000

/**
 * The one "contains" match of the local data, on any of the columns: what `sameLetters` takes for the same. Reads long
 * texts several times faster where it is known how they spell the wanted one.
 */
export function anyContains(text: string, columns: Column[], spellings?: readonly string[]): SQL | undefined {
  const ways = waysToWrite(text, spellings)
  const isPlain = spellings && ways.length <= 3 && ways.every(hasUsualCapitals)
  const patterns = isPlain
    ? []
    : [`*${[...sameLetters(text)].map((letter) => anyVariant(letter, spellings)).join('')}*`].filter(isShortEnough)
  return or(
    ...columns.flatMap((column) => [
      ...patterns.map((pattern) => sql`${column} GLOB ${pattern}`),
      ...(isPlain ? ways : waysToWrite(text)).map((way) => contains(way, column)),
    ]),
  )
}

/** All of the texts, each on any of the columns. */
export function allContained(
  texts: readonly string[],
  columns: Column[],
  spellings?: ReadonlyMap<string, readonly string[]>,
): SQL | undefined {
  return and(...texts.map((text) => anyContains(text, columns, spellings?.get(text))))
}

/** A Mac's file names write Korean syllables and letters with accents as several signs. */
export function waysToWrite(text: string, spellings: readonly string[] = []): string[] {
  const small = (way: string) => way.replace(/[A-Z]+/g, (letters) => letters.toLowerCase())
  return [...new Set([text, text.normalize('NFC'), text.normalize('NFD'), ...spellings].map(small))]
}

/** The database takes only ASCII letters for the same in both cases. */
function hasUsualCapitals(text: string): boolean {
  const others = text.replace(/[a-z]/gi, '')
  return others.toLowerCase() === others.toUpperCase()
}

/** Each letter of a text is compared with all of the set, so that those in no spelling would only take time. */
function anyVariant(letter: string, spellings?: readonly string[]): string {
  const isInUse = (variant: string) =>
    spellings?.some((way) => way.includes(variant) || way.includes(variant.toLowerCase())) ?? true
  const inUse = [...variantsOf(letter)].filter(
    (variant) => sameLetters(variant) === variant.toLowerCase() || isInUse(variant),
  )
  // "^" at the beginning of a set would mean all others.
  return letter === '^' ? '^' : `[${inUse.join('')}]`
}

function isShortEnough(pattern: string): boolean {
  return new TextEncoder().encode(pattern).length <= PATTERN_LIMIT
}

function contains(text: string, column: Column): SQL {
  // "%" and "_" that a user types are to match themselves.
  const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`
  return isShortEnough(pattern)
    ? sql`${column} LIKE ${pattern} ESCAPE '\\'`
    : sql`instr(lower(${column}), lower(${text})) > 0`
}
