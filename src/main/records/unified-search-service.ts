import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { UnifiedSearchParams, UnifiedSearchReply } from '../../shared/records/types.ts'
import { getLogger } from '../system/logger.ts'
import { executeUnifiedSearchQueries } from './search-queries.ts'
import { meetingResult, mergeUnifiedSearchResults, recordResult } from './search-results.ts'
import { normalizeUnifiedSearchQuery } from './search-text.ts'

const DEFAULT_LIMIT = 30
const MAX_LIMIT = 50

const log = getLogger('UnifiedSearchService')

/** One search over the records and the meetings of the open account. */
interface UnifiedSearchService {
  search(params: UnifiedSearchParams): UnifiedSearchReply
}

const unifiedSearchService: UnifiedSearchService = { search }

export function getUnifiedSearchService(): UnifiedSearchService {
  return unifiedSearchService
}

export function validateUnifiedSearchParams(params: unknown): UnifiedSearchParams {
  const refuse = (message: string, field?: string) =>
    new VyraError(ErrorCode.ConfigInvalidValue, message, field === undefined ? undefined : { field })
  if (!isRecord(params)) {
    throw refuse('Unified search parameters are required')
  }
  const { query, limit } = params
  if (typeof query !== 'string') throw refuse('Unified search query must be a string', 'query')
  if (limit === undefined) return { query }
  if (typeof limit !== 'number' || !Number.isFinite(limit)) {
    throw refuse('Unified search limit must be a finite number', 'limit')
  }
  return { query, limit }
}

function search(params: UnifiedSearchParams): UnifiedSearchReply {
  const query = normalizeUnifiedSearchQuery(params.query)
  const limit = Math.max(1, Math.min(MAX_LIMIT, Math.floor(params.limit ?? DEFAULT_LIMIT)))
  if (!query) return { query, results: [], total: 0 }
  try {
    let wanted = [query]
    let found = executeUnifiedSearchQueries(wanted, limit)
    if (found.total === 0 && query.includes(' ')) {
      // Words that somebody remembers seldom stand side by side.
      wanted = query.split(' ')
      found = executeUnifiedSearchQueries(wanted, limit)
    }
    const { records, meetings, memos, total } = found
    const results = mergeUnifiedSearchResults(
      records.map((record) => recordResult(record, wanted)),
      meetings.map((meeting) => meetingResult(meeting, memos.get(meeting.id), wanted)),
      limit,
    )
    return { query, results, total }
  } catch (thrown) {
    const cause = causeOf(thrown)
    log.error(`Unified search failed: ${cause}`)
    throw new VyraError(ErrorCode.DBQueryFailed, 'Unified search failed', { cause })
  }
}
