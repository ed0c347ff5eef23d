import { countLexicalWords, countSentences } from './lexical-words.ts'

/** More at once is a paste or a rewrite, not typing. */
const LONGEST_TYPED = 200
/** Long texts are compared in pieces: a field can hold a whole book. */
const PIECE = 4096
const INVISIBLE_END = /[\u200b\ufeff]$/

export interface InsertionSpan {
  start: number
  end: number
  text: string
}

interface TypedDelta {
  insertedChars: number
  insertedWords: number
  insertedSentences: number
  /** Empty unless it was asked for. */
  insertedText: string
  /** The change was too large for typing. */
  replaced: boolean
}

const NOTHING: TypedDelta = {
  insertedChars: 0,
  insertedWords: 0,
  insertedSentences: 0,
  insertedText: '',
  replaced: false,
}

export function commonPrefixLength(a: string, b: string, limit = Math.min(a.length, b.length)): number {
  let length = 0
  while (length + PIECE <= limit && a.slice(length, length + PIECE) === b.slice(length, length + PIECE)) length += PIECE
  while (length < limit && a.charCodeAt(length) === b.charCodeAt(length)) length += 1
  return length
}

export function commonSuffixLength(a: string, b: string, limit = Math.min(a.length, b.length)): number {
  let length = 0
  const piece = (text: string) => text.slice(text.length - length - PIECE, text.length - length)
  while (length + PIECE <= limit && piece(a) === piece(b)) length += PIECE
  while (length < limit && a.charCodeAt(a.length - 1 - length) === b.charCodeAt(b.length - 1 - length)) length += 1
  return length
}

/** What stands in the new text between what both texts begin and end with. */
export function diffInsertionSpan(previous: string, next: string): InsertionSpan {
  const start = commonPrefixLength(previous, next)
  const end = next.length - commonSuffixLength(previous, next, Math.min(previous.length, next.length) - start)
  return { start, end, text: next.slice(start, end) }
}

/** The word that a text breaks off in or ends with. */
export const openWord = (text: string): string => /[\p{L}\p{M}\p{N}]*$/u.exec(text)?.[0] ?? ''

export function computeTypedDelta(previous: string, next: string, { keepText = false } = {}): TypedDelta {
  if (next === '' || next === previous) return NOTHING
  const { text } = diffInsertionSpan(previous, next)
  if (text.length > LONGEST_TYPED) return { ...NOTHING, replaced: true }
  return {
    insertedChars: text.length,
    insertedWords: countLexicalWords(text),
    insertedSentences: countSentences(text),
    insertedText: keepText ? text : '',
    replaced: false,
  }
}

/** For fields that don't tell their caret: whether it can still be taken to stand at the end. */
export function isEditAtTextEnd(previousText: string, nextText: string): boolean {
  const previous = withoutInvisibleEnd(previousText)
  const next = withoutInvisibleEnd(nextText)
  const prefix = commonPrefixLength(previous, next)
  return prefix === previous.length || prefix === next.length || previous.at(-1) !== next.at(-1)
}

function withoutInvisibleEnd(text: string): string {
  let trimmed = text.trimEnd()
  while (INVISIBLE_END.test(trimmed)) trimmed = trimmed.slice(0, -1).trimEnd()
  return trimmed
}
