import {
  formatTranscriptLines,
  formatTranscriptTimestamp,
  readTranscriptLines,
  type TranscriptLine,
} from '../../shared/meetings/transcript-lines.ts'
import type { UnifiedSearchResult } from '../../shared/records/types.ts'
import type { history, meetingMemos, meetingSessions } from '../data/tables.ts'
import { createUnifiedSearchExcerpt, includesSearchQuery } from './search-text.ts'

export type FoundRecord = Pick<
  typeof history.$inferSelect,
  'id' | 'title' | 'originalText' | 'polishedText' | 'summaryText' | 'createdAt'
>
export type FoundMeeting = Pick<
  typeof meetingSessions.$inferSelect,
  'id' | 'title' | 'editedTranscript' | 'rawTranscript' | 'startedAt'
>
export type FoundMemo = Pick<typeof meetingMemos.$inferSelect, 'sessionId' | 'content' | 'timestampMs'>

export function recordResult(record: FoundRecord, query: string): UnifiedSearchResult {
  const { id, title, polishedText, originalText, summaryText, createdAt } = record
  const texts = [polishedText, originalText, summaryText]
  const shown = texts.find((text) => includesSearchQuery(text, query)) ?? texts.find((text) => text !== null) ?? title
  return {
    source: 'record',
    id,
    title,
    excerpt: createUnifiedSearchExcerpt(shown, query),
    matchedField: includesSearchQuery(title, query) ? 'title' : 'content',
    occurredAt: createdAt,
  }
}

export function meetingResult(meeting: FoundMeeting, memo: FoundMemo | undefined, query: string): UnifiedSearchResult {
  const { id, title, editedTranscript, rawTranscript, startedAt } = meeting
  const transcript = [editedTranscript, rawTranscript].find((text) => includesSearchQuery(text, query))
  const line = findMatchingLine(transcript ?? editedTranscript ?? rawTranscript, query)
  const note = memo && formatMemoSnippet(memo)
  const shown =
    (line && formatTranscriptLines([line])) ?? transcript ?? note ?? editedTranscript ?? rawTranscript ?? title
  return {
    source: 'meeting',
    id,
    title,
    excerpt: createUnifiedSearchExcerpt(shown, query),
    matchedField: matchedField(),
    occurredAt: startedAt,
    timestampMs: (line ?? memo)?.timestampMs,
  }

  function matchedField(): UnifiedSearchResult['matchedField'] {
    if (includesSearchQuery(title, query) && transcript == null && !note) return 'title'
    return transcript == null && line === undefined && note ? 'content' : 'transcript'
  }
}

/** The first line whose text or speaker matches. */
function findMatchingLine(transcript: string | null | undefined, query: string): TranscriptLine | undefined {
  for (const line of readTranscriptLines(transcript)) {
    if (includesSearchQuery(line.text, query) || includesSearchQuery(line.speaker, query)) return line
  }
  return undefined
}

function formatMemoSnippet({ timestampMs, content }: FoundMemo): string {
  return `[${formatTranscriptTimestamp(timestampMs)}] ${content}`
}

/** Newest first, both kinds together. */
export function mergeUnifiedSearchResults(
  records: readonly UnifiedSearchResult[],
  meetings: readonly UnifiedSearchResult[],
  limit: number,
): UnifiedSearchResult[] {
  const byId = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0)
  return [...records, ...meetings]
    .sort((one, other) => other.occurredAt - one.occurredAt || byId(one.id, other.id))
    .slice(0, limit)
}
