import {
  formatTranscriptLines,
  formatTranscriptTimestamp,
  parseTranscriptLines,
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

export function recordResult(record: FoundRecord, wanted: readonly string[]): UnifiedSearchResult {
  const { id, title, polishedText, originalText, summaryText, createdAt } = record
  const texts = [polishedText, originalText, summaryText]
  const shown = texts.find((text) => includesSearchQuery(text, wanted)) ?? texts.find((text) => text !== null) ?? title
  return {
    source: 'record',
    id,
    title,
    excerpt: createUnifiedSearchExcerpt(shown, wanted),
    matchedField: includesSearchQuery(title, wanted) ? 'title' : 'content',
    occurredAt: createdAt,
  }
}

export function meetingResult(
  meeting: FoundMeeting,
  memo: FoundMemo | undefined,
  wanted: readonly string[],
): UnifiedSearchResult {
  const { id, title, editedTranscript, rawTranscript, startedAt } = meeting
  const transcript = [editedTranscript, rawTranscript].find((text) => includesSearchQuery(text, wanted))
  const line = findMatchingTranscriptSegmentSnippet(transcript ?? editedTranscript ?? rawTranscript, wanted)
  const note = memo && formatMemoSnippet(memo)
  const shown = line?.text ?? transcript ?? note ?? editedTranscript ?? rawTranscript ?? title
  return {
    source: 'meeting',
    id,
    title,
    excerpt: createUnifiedSearchExcerpt(shown, wanted),
    matchedField: matchedField(),
    occurredAt: startedAt,
    timestampMs: (line ?? memo)?.timestampMs,
  }

  function matchedField(): UnifiedSearchResult['matchedField'] {
    if (includesSearchQuery(title, wanted) && transcript == null && !note) return 'title'
    return transcript == null && line === undefined && note ? 'content' : 'transcript'
  }
}

/** The first line whose text or speaker has all that is wanted, or else some of it. */
function findMatchingTranscriptSegmentSnippet(transcript: string | null | undefined, wanted: readonly string[]) {
  const lines = parseTranscriptLines(transcript)
  const has = ({ text, speaker }: TranscriptLine, texts: readonly string[]) =>
    includesSearchQuery(text, texts) || includesSearchQuery(speaker, texts)
  const line = lines.find((each) => has(each, wanted)) ?? lines.find((each) => wanted.some((text) => has(each, [text])))
  return line && { text: formatTranscriptLines([line]), timestampMs: line.timestampMs }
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
