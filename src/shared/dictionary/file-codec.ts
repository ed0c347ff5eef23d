import { isRecord } from '../is-record.ts'
import { csvText, parseCsvRows } from './csv.ts'
import { type Validated, validateDictionaryDraft } from './policy.ts'
import { DICTIONARY_CATEGORIES, type DictionaryCategory, type DictionaryEntry, type DictionaryFormat } from './types.ts'

const CSV_COLUMNS = ['word', 'pronunciation', 'category', 'usageCount', 'createdAt', 'updatedAt'] as const

/** One entry as a file gives it, whatever its values are. */
export type DictionaryRecord = Record<string, unknown>
export type DictionaryImportRow = Omit<DictionaryEntry, 'id'>

const LARGEST_TIME = 8.64e15
const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

export function serializeDictionary(entries: readonly DictionaryEntry[], format: DictionaryFormat): string {
  if (format === 'csv') {
    return csvText([[...CSV_COLUMNS], ...entries.map((entry) => CSV_COLUMNS.map((column) => entry[column] ?? ''))])
  }
  const ordered = entries.map(
    ({ id, word, pronunciation, category, usageCount, lastUsedAt, createdAt, updatedAt }): DictionaryEntry => ({
      id,
      word,
      pronunciation,
      category,
      usageCount,
      lastUsedAt,
      createdAt,
      updatedAt,
    }),
  )
  return JSON.stringify({ entries: ordered }, null, 2)
}

/** Throws with a plain message when the text has no usable shape. */
export function parseDictionaryFile(text: string, format: DictionaryFormat): DictionaryRecord[] {
  return format === 'json' ? parseJson(text) : parseCsv(text)
}

/** The row for a record of a file, or why it is no entry. `now` stands in for missing times. */
export function toDictionaryImportRow(record: DictionaryRecord, now: number): Validated<DictionaryImportRow> {
  const draft = validateDictionaryDraft({
    word: textOf(record, 'word') ?? '',
    pronunciation: textOf(record, 'pronunciation') ?? null,
  })
  if (!draft.ok) return draft
  const usageCount = numberOf(record, 'usageCount', 'usage_count') ?? 0
  const createdAt = timeOf(record, 'createdAt', 'created_at')
  return {
    ok: true,
    value: {
      ...draft.value,
      category: normalizeCategory(textOf(record, 'category')),
      usageCount: usageCount >= 0 && usageCount <= Number.MAX_SAFE_INTEGER ? Math.floor(usageCount) : 0,
      lastUsedAt: timeOf(record, 'lastUsedAt', 'last_used_at') ?? null,
      createdAt: createdAt ?? now,
      updatedAt: timeOf(record, 'updatedAt', 'updated_at') ?? createdAt ?? now,
    },
  }
}

function parseCsv(text: string): DictionaryRecord[] {
  const [, named, content = ''] = /^\uFEFF?(?:sep=(.)\r?\n)?(.*)$/s.exec(text) ?? []
  const [header, ...rows] = parseCsvRows(content, named ?? separatorOf(content))
  if (!header) throw new Error('empty CSV')
  const names = header.map(columnName)
  if (!names.includes('word')) throw new Error('missing "word" column')
  return rows.map((row) => Object.fromEntries(names.map((name, column) => [name, row[column] ?? ''])))
}

/** Spreadsheets take the one of their user's country, and tabs in what they call text. */
function separatorOf(text: string): string | undefined {
  const [firstLine = ''] = text.trimStart().split(/[\r\n]/, 1)
  return [',', ';', '\t'].find((each) => parseCsvRows(firstLine, each)[0]?.some((name) => columnName(name) === 'word'))
}

function columnName(written: string): string {
  const name = written.trim()
  return CSV_COLUMNS.find((column) => column.toLowerCase() === name.toLowerCase()) ?? name
}

function parseJson(text: string): DictionaryRecord[] {
  const parsed: unknown = JSON.parse(text)
  const elements = Array.isArray(parsed) ? parsed : (parsed as { entries?: unknown } | null)?.entries
  if (!Array.isArray(elements)) throw new Error('expected an array or an object with an "entries" array')
  return elements.filter(isRecord)
}

function normalizeCategory(category: string | undefined): DictionaryCategory {
  return DICTIONARY_CATEGORIES.find((each) => each === category) ?? 'user'
}

function textOf(record: DictionaryRecord, name: string): string | undefined {
  const value = record[name]
  return (typeof value === 'string' && value.trim()) || undefined
}

function numberOf(record: DictionaryRecord, ...names: string[]): number | undefined {
  for (const name of names) {
    const value = record[name]
    const number = typeof value === 'string' && DECIMAL.test(value.trim()) ? Number(value) : value
    if (typeof number === 'number' && Number.isFinite(number)) return number
  }
  return undefined
}

/** A number that no date can hold would fail everywhere a time is shown or sent. */
function timeOf(record: DictionaryRecord, ...names: string[]): number | undefined {
  const time = numberOf(record, ...names)
  return time !== undefined && Math.abs(time) <= LARGEST_TIME ? Math.trunc(time) : undefined
}
