import { type Column, desc, inArray, or, type SQL, sql } from 'drizzle-orm'
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { causeOf } from '../../shared/errors.ts'
import { type AccountDatabase, getDatabase } from '../data/database.ts'
import { allContained, waysToWrite } from '../data/like-pattern.ts'
import { hasAllFtsTables } from '../data/search-index.ts'
import { spellingsInUse } from '../data/spellings.ts'
import { history, meetingMemos, meetingSessions } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { SEARCHED_HISTORY_COLUMNS } from './history-queries.ts'
import type { FoundMeeting, FoundMemo, FoundRecord } from './search-results.ts'
import { areInTrigrams, toFtsTrigramPhrase } from './search-text.ts'

const log = getLogger('UnifiedSearchService')

/** A pasted transcript has thousands of trigrams to look up. */
const LONGEST_PHRASE = 2000

interface SearchMatches {
  /** The newest, up to the limit. */
  records: FoundRecord[]
  meetings: FoundMeeting[]
  /** The newest matching memo of each of these meetings, by the meeting's id. */
  memos: Map<string, FoundMemo>
  total: number
}

interface SearchQuery {
  /** The whole query, or its words. */
  wanted: readonly string[]
  limit: number
  /** For the search tables; without it every text is read. */
  phrase?: string
  /** How the texts write what is wanted, where that is known. */
  spellings?: ReadonlyMap<string, readonly string[]>
}

interface Source {
  table: SQLiteTable & { id: SQLiteColumn }
  time: Column
  texts: Column[]
  searchTable: SQL
  /** Another way in which a row may match. */
  otherwise?: SQL
}

/** Above this many candidates it is quicker to walk back in time until enough texts match. */
const FEW = 500

const RECORDS: Source = {
  table: history,
  time: history.createdAt,
  texts: SEARCHED_HISTORY_COLUMNS,
  searchTable: sql`history_fts`,
}

/** Searches with the help of the search tables where they can give any, or else without. */
export function findMatches<Matches>(
  query: SearchQuery,
  find: (database: AccountDatabase, query: SearchQuery) => Matches,
): Matches {
  const database = getDatabase()
  if (hasAllFtsTables(database.$client)) {
    try {
      return find(database, { ...query, ...lookUp(database, query.wanted) })
    } catch (thrown) {
      log.warn(`Unified search FTS5 query failed, falling back to LIKE: ${causeOf(thrown)}`)
    }
  }
  return find(database, query)
}

function lookUp({ $client }: AccountDatabase, wanted: readonly string[]): Pick<SearchQuery, 'phrase' | 'spellings'> {
  const spellings = new Map<string, string[]>()
  const parts = wanted.flatMap((text) => {
    if (text.length > LONGEST_PHRASE) return []
    const found = spellingsInUse($client, text)
    if (found) {
      spellings.set(text, found)
      return [waysToWrite(text, found)]
    }
    // A sentence may be written in too many ways, each of its words only in some.
    return text.split(/\s+/).flatMap((word) => {
      const ways = spellingsInUse($client, word)
      return ways ? [waysToWrite(word, ways)] : []
    })
  })
  const phrase = toFtsTrigramPhrase(parts)
  return { spellings, phrase: phrase && phrase.length <= LONGEST_PHRASE ? phrase : undefined }
}

export const findNewestRecords = (database: AccountDatabase, search: SearchQuery) =>
  findNewest(database, search, RECORDS)

/**
 * Finds the newest matches and counts all of them. The search tables only say where to look; which texts
 * match is decided in the same way with them and without.
 */
export function executeUnifiedSearchQueries(database: AccountDatabase, search: SearchQuery): SearchMatches {
  const records = findNewestRecords(database, search)
  const memoMatches = allContained(search.wanted, [meetingMemos.content], search.spellings)
  const meetings = findNewest(database, search, {
    table: meetingSessions,
    time: meetingSessions.startedAt,
    texts: [meetingSessions.title, meetingSessions.editedTranscript, meetingSessions.rawTranscript],
    searchTable: sql`meeting_sessions_fts`,
    otherwise: sql`${meetingSessions.id} IN (SELECT session_id FROM ${meetingMemos} WHERE ${memoMatches}${
      search.phrase ? sql` AND ${meetingMemos.id} IN ${candidates(sql`meeting_memos_fts`, search.phrase)}` : sql``
    })`,
  })
  const found = database.select().from(meetingSessions).where(inArray(meetingSessions.id, meetings.ids)).all()
  const memos = database
    .select()
    .from(meetingMemos)
    .where(sql`${inArray(meetingMemos.sessionId, meetings.ids)} AND ${memoMatches}`)
    .orderBy(meetingMemos.createdAt)
    .all()
  return {
    records: database.select().from(history).where(inArray(history.id, records.ids)).all(),
    meetings: found,
    // Later entries replace earlier ones, so the newest memo stays.
    memos: new Map(memos.map((memo) => [memo.sessionId, memo])),
    total: records.total + meetings.total,
  }
}

function findNewest(database: AccountDatabase, search: SearchQuery, source: Source): { ids: string[]; total: number } {
  const { wanted, limit, phrase, spellings } = search
  const { table, time, searchTable, otherwise } = source
  const contains = allContained(wanted, source.texts, spellings)
  let matches = or(contains, otherwise)
  if (phrase) {
    const indexed = sql`${table.id} IN ${candidates(searchTable, phrase)}`
    const count = countRows(database, sql`${searchTable} WHERE ${searchTable} MATCH ${phrase}`)
    const isExact = wanted.every((text) => areInTrigrams(waysToWrite(text, spellings?.get(text) ?? [''])))
    if (count > FEW && isExact) {
      const ids = database
        .select({ id: table.id })
        .from(table)
        .where(matches)
        .orderBy(desc(time))
        .limit(limit)
        .all()
        .map(({ id }) => id as string)
      const others = otherwise ? countRows(database, sql`${table} WHERE ${otherwise} AND NOT ${indexed}`) : 0
      return { ids, total: count + others }
    }
    matches = or(sql`${indexed} AND ${contains}`, otherwise)
  }
  // One pass over the texts for both the count and the newest.
  const rows = database.all<{ id: string; total: number }>(sql`
    WITH matches AS MATERIALIZED (SELECT ${table}.rowid AS row, ${time} AS time FROM ${table} WHERE ${matches})
    SELECT (SELECT id FROM ${table} WHERE ${table}.rowid = matches.row) AS id, (SELECT count(*) FROM matches) AS total
    FROM matches ORDER BY time DESC LIMIT ${limit}`)
  return { ids: rows.map(({ id }) => id), total: rows[0]?.total ?? 0 }
}

function candidates(searchTable: SQL, phrase: string): SQL {
  return sql`(SELECT row_id FROM ${searchTable} WHERE ${searchTable} MATCH ${phrase})`
}

function countRows(database: AccountDatabase, rows: SQL): number {
  return database.get<{ total: number }>(sql`SELECT count(*) AS total FROM ${rows}`).total
}
