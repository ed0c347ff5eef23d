import { waysToWrite } from '../data/like-pattern.ts'

const MAX_QUERY_LENGTH = 200
const EXCERPT_LENGTH = 180
const SMALLEST_CONTEXT = 20

export function normalizeUnifiedSearchQuery(query: string): string {
  return query.slice(0, MAX_QUERY_LENGTH).trim().replace(/\s+/g, ' ')
}

/** The query as the trigram index takes it, unless it is too short for it. */
export function toFtsTrigramPhrase(query: string): string | undefined {
  const ways = waysToWrite(query)
  if (query.includes('\0') || ways.some((way) => [...way].length < 3)) return undefined
  return ways.map((way) => `"${way.replaceAll('"', '""')}"`).join(' OR ')
}

export function includesSearchQuery(text: string | null | undefined, query: string): text is string {
  return text ? comparable(text).includes(comparable(query)) : false
}

/** The text around the first match, or its beginning. */
export function createUnifiedSearchExcerpt(text: string | null | undefined, query: string): string {
  // Summaries are written in Markdown.
  const plain = (text ?? '').replace(/^\s*(?:#{1,6}|[-*])\s+|\*\*/gm, '')
  const compact = plain.normalize('NFC').replace(/\s+/g, ' ').trim()
  if (compact.length <= EXCERPT_LENGTH) return compact
  const wanted = query.trim()
  const position = wanted ? comparable(compact).indexOf(comparable(wanted)) : -1
  if (position < 0) return `${compact.slice(0, EXCERPT_LENGTH - 1).trimEnd()}…`
  const context = Math.max(SMALLEST_CONTEXT, Math.floor((EXCERPT_LENGTH - wanted.length) / 2))
  const start = Math.max(0, position - context)
  const end = Math.min(compact.length, start + EXCERPT_LENGTH)
  return `${start > 0 ? '…' : ''}${compact.slice(start, end).trim()}${end < compact.length ? '…' : ''}`
}

function comparable(text: string): string {
  return text.normalize('NFC').toLocaleLowerCase()
}
