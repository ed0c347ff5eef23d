import type BetterSqlite3 from 'better-sqlite3'
import { sameLetters, variantsOf } from '../../shared/texts/same-letters.ts'

const SEARCH_TABLES = ['history_fts', 'meeting_sessions_fts', 'meeting_memos_fts']

/** More would take longer to look up than the texts to read. */
const MOST_SPELLINGS = 60

/**
 * How the user's records and meetings write a text, in small letters: "hop" as "họp" and "hợp". Asks the
 * search tables for each next letter that follows the last two. Undefined where there are too many ways.
 */
export function spellingsInUse(connection: BetterSqlite3.Database, text: string): string[] | undefined {
  const searches = SEARCH_TABLES.map((table) => {
    connection.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS temp.${table}_terms USING fts5vocab(main, ${table}, instance)`)
    return connection.prepare<[string], string>(`SELECT term FROM temp.${table}_terms WHERE term >= ? LIMIT 1`).pluck()
  })
  /** The next code that follows these letters somewhere, from the given one on. */
  const nextCode = (before: string, from: string) =>
    Math.min(
      ...searches.map((search) => {
        const term = search.get(before + from)
        return (term?.startsWith(before) && term.codePointAt(before.length)) || Number.POSITIVE_INFINITY
      }),
    )

  let plain = ''
  let spellings = ['']
  for (const letter of sameLetters(text)) {
    // The search tables keep small letters, and this capital, which has none of its own.
    const small = [...variantsOf(letter)].filter((variant) => variant === 'İ' || variant === variant.toLowerCase())
    spellings = spellings.flatMap((start) => {
      const before = [...start].slice(-2).join('')
      let next = 0
      return small
        .filter((variant) => {
          // Wanted in any case, and most texts have no other way.
          if (start === plain && variant === letter) return true
          const code = variant.codePointAt(0) ?? 0
          if (code > next) next = nextCode(before, variant)
          return code === next
        })
        .map((variant) => start + variant)
    })
    if (spellings.length > MOST_SPELLINGS) return undefined
    plain += letter
  }
  return spellings
}
