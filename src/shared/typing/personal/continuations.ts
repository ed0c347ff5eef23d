import { cutText } from '../../cut-text.ts'
import { collapseBlanks } from '../text/characters.ts'
import { normalizeWordStem } from './terms.ts'

const MIN_TAIL = 4
const MIN_CONTINUATION = 3

/** What followed the same words in earlier texts; with a blank in front, unless it goes on within the last of them. */
export function continuationsFrom(texts: readonly string[], tail: string, limit = 3, maxChars = 60): string[] {
  const sought = tail.trim()
  const found = new Set<string>()
  if (sought.length < MIN_TAIL) return []
  for (const text of texts) {
    if (found.size >= limit) break
    const at = text.indexOf(sought)
    const rest = at < 0 ? '' : text.slice(at + sought.length)
    const continuation = collapseBlanks(rest)
    if (continuation.length < MIN_CONTINUATION) continue
    found.add((/^\s/.test(rest) ? ' ' : '') + cutText(continuation, maxChars))
  }
  return [...found]
}

/** The same for words whose Korean particles differ from those of the earlier text. */
export function stemContinuationsFrom(texts: readonly string[], tail: string, limit = 3, maxChars = 60): string[] {
  const stems = tail
    .trim()
    .split(/\s+/)
    .map(normalizeWordStem)
    .filter((stem) => stem.length >= 2)
    .slice(-3)
  const found = new Set<string>()
  if (stems.length === 0) return []
  for (const text of texts) {
    const words = wordSpans(text)
    for (let length = stems.length; length >= Math.min(2, stems.length); length -= 1) {
      const continuation = continuationAfter(text, words, stems.slice(-length))
      if (continuation) found.add(` ${cutText(continuation, maxChars)}`)
      if (found.size >= limit) return [...found]
    }
  }
  return [...found]
}

interface WordSpan {
  stem: string
  end: number
}

function wordSpans(text: string): WordSpan[] {
  return Array.from(text.matchAll(/\S+/g), ({ 0: word, index }) => ({
    stem: normalizeWordStem(word),
    end: index + word.length,
  })).filter(({ stem }) => stem)
}

function continuationAfter(text: string, words: readonly WordSpan[], stems: readonly string[]): string | null {
  for (let start = 0; start + stems.length < words.length; start += 1) {
    if (!stems.every((stem, index) => words[start + index]?.stem === stem)) continue
    const { end = 0 } = words[start + stems.length - 1] ?? {}
    const continuation = collapseBlanks(text.slice(end).replace(/^[,.:;!?~\s]+/, ''))
    if (continuation.length >= MIN_CONTINUATION) return continuation
  }
  return null
}
