import { isCommandResult } from '../../shared/dictation/command-result.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { sameLetters } from '../../shared/texts/same-letters.ts'

export const RECORD_MODE_FILTERS = ['all', 'dictation', 'caption', 'file', 'commandTranslate'] as const
export type RecordModeFilter = (typeof RECORD_MODE_FILTERS)[number]

export interface RecordsFilter {
  query: string
  tag: string | null
  mode: RecordModeFilter
  favoritesOnly: boolean
}

export const EMPTY_RECORDS_FILTER: RecordsFilter = { query: '', tag: null, mode: 'all', favoritesOnly: false }

/** What the main process filters by; everything else is filtered among the loaded records. */
export type RecordsSource = { kind: 'all' } | { kind: 'search'; query: string } | { kind: 'tag'; tag: string }

export function isRecordsFilterActive({ query, tag, mode, favoritesOnly }: RecordsFilter): boolean {
  return tag !== null || query.trim() !== '' || mode !== 'all' || favoritesOnly
}

export function selectRecordsSource({ tag, query }: RecordsFilter): RecordsSource {
  if (tag !== null) return { kind: 'tag', tag }
  return query.trim() ? { kind: 'search', query: query.trim() } : { kind: 'all' }
}

export function sourceKey(source: RecordsSource): string {
  if (source.kind === 'all') return 'all'
  return source.kind === 'tag' ? `tag:${source.tag}` : `search:${source.query}`
}

/** To compare two texts takes long enough that it is done once for each record, not again with each page that comes. */
const commandResults = new WeakMap<HistoryEntry, boolean>()

function isKnownCommandResult(entry: HistoryEntry): boolean {
  const answer = commandResults.get(entry) ?? isCommandResult(entry)
  commandResults.set(entry, answer)
  return answer
}

const IS_OF_MODE: Record<RecordModeFilter, (entry: HistoryEntry) => boolean> = {
  all: () => true,
  dictation: ({ mode }) => mode === 'dictation',
  caption: ({ mode }) => mode === 'caption',
  file: ({ mode }) => mode === 'file-transcription',
  commandTranslate: isKnownCommandResult,
}

export function applyRecordsFilter(
  entries: readonly HistoryEntry[],
  filter: RecordsFilter,
  hidden: ReadonlySet<string> = new Set(),
): HistoryEntry[] {
  const words = filter.tag === null ? [] : sameLetters(filter.query).split(/\s+/).filter(Boolean)
  return entries.filter(
    (entry) =>
      !hidden.has(entry.id) &&
      IS_OF_MODE[filter.mode](entry) &&
      (!filter.favoritesOnly || entry.isFavorite) &&
      words.every((word) => holdsText(entry, word)),
  )
}

function holdsText(entry: HistoryEntry, text: string): boolean {
  const fields = [entry.originalText, entry.polishedText, entry.title, entry.summaryText]
  return fields.some((field) => sameLetters(field ?? '').includes(text))
}

export interface DayGroup {
  key: string
  ts: number
  entries: HistoryEntry[]
}

export function groupRecordsByDay(entries: readonly HistoryEntry[], dayKey: (timestamp: number) => string): DayGroup[] {
  const groups: DayGroup[] = []
  for (const entry of entries) {
    const key = dayKey(entry.createdAt)
    const last = groups.at(-1)
    if (last?.key === key) last.entries.push(entry)
    else groups.push({ key, ts: entry.createdAt, entries: [entry] })
  }
  return groups
}

export function recordDayKind(timestamp: number, now: number): 'today' | 'yesterday' | 'earlier' {
  const day = new Date(new Date(timestamp).setHours(0, 0, 0, 0))
  const today = new Date(new Date(now).setHours(0, 0, 0, 0))
  // Rounded, because a day may have 23 or 25 hours.
  const age = Math.round((today.getTime() - day.getTime()) / 86_400_000)
  if (age === 0) return 'today'
  return age === 1 ? 'yesterday' : 'earlier'
}
