import { withoutBold } from '../../shared/language/markdown-reading.ts'
import { sameLetters } from '../../shared/texts/same-letters.ts'

const MAX_QUERY_LENGTH = 200
const EXCERPT_LENGTH = 180
const SMALLEST_CONTEXT = 20

export function normalizeUnifiedSearchQuery(query: string): string {
  return query.slice(0, MAX_QUERY_LENGTH).normalize('NFC').trim().replace(/\s+/g, ' ')
}

export function includesSearchQuery(text: string | null | undefined, wanted: readonly string[]): text is string {
  if (!text) return false
  const searched = sameLetters(text)
  return wanted.every((each) => searched.includes(sameLetters(each)))
}

/** The text around the first match, or its beginning. */
export function createUnifiedSearchExcerpt(text: string | null | undefined, wanted: readonly string[]): string {
  // Summaries are written in Markdown.
  const plain = withoutBold(text ?? '').replace(/^\s*(?:#{1,6}|[-*])\s+/gm, '')
  const compact = plain.normalize('NFC').replace(/\s+/g, ' ').trim()
  if (compact.length <= EXCERPT_LENGTH) return compact
  const found = wanted.find((each) => includesSearchQuery(compact, [each]))
  if (found === undefined) return `${compact.slice(0, EXCERPT_LENGTH - 1).trimEnd()}…`
  const context = Math.max(SMALLEST_CONTEXT, Math.floor((EXCERPT_LENGTH - found.length) / 2))
  const start = Math.max(0, sameLetters(compact).indexOf(sameLetters(found)) - context)
  const end = Math.min(compact.length, start + EXCERPT_LENGTH)
  return `${start > 0 ? '…' : ''}${compact.slice(start, end).trim()}${end < compact.length ? '…' : ''}`
}
