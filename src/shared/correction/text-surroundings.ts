import { tokenizeWords, type WordToken } from '../hangul/words.ts'
import { PARTICLE_KEYS } from './particles.ts'

const REGION_CHARS = 120

/** Where the text begins that is worth correcting: on the caret's line, near it, and never inside a word. */
export function typoRegionStart(prefix: string): number {
  const start = Math.max(0, prefix.length - REGION_CHARS)
  const lineBreak = Math.max(prefix.lastIndexOf('\n'), prefix.lastIndexOf('\r'))
  if (lineBreak >= start) return lineBreak + 1
  if (start === 0 || /\s/.test(prefix.charAt(start - 1))) return start
  const blank = prefix.slice(start).search(/\s/)
  return blank < 0 ? prefix.length : start + blank + 1
}

const ADDRESS_OR_CODE = [
  /:\/\//,
  /^(?:www\.|~\/|\.\/|\.\.\/|localhost:)/i,
  /\/.*\//,
  /[A-Za-z0-9]\.[A-Za-z]{2,}[/?]/,
  /[\w.+-]@[A-Za-z0-9]/,
  /[\\_$#`<>{}=|]/,
  /[A-Za-z]-[A-Za-z]/,
]

/** Whether the word is part of a web address, a path, a mail address or a name with signs in it. */
export function isUrlOrPathRun(prefix: string, start: number, end: number): boolean {
  let from = start
  while (from > 0 && /\S/.test(prefix.charAt(from - 1))) from -= 1
  const head = prefix.slice(from, start)
  const tail = /^\S*/.exec(prefix.slice(end))?.[0] ?? ''
  const word = prefix.slice(start, end)
  const run = head + word + tail
  if (ADDRESS_OR_CODE.some((pattern) => pattern.test(run)) || /^\.[A-Za-z]/.test(tail)) return true
  if (head.endsWith('.')) {
    const isAfterAbbreviation = /(?:[A-Z]\.){2,}$/.test(head) && PARTICLE_KEYS.has(word)
    const isAfterTrailingDots = /[가-힣\u3131-\u318e][!?~]*\.{2,}$/.test(head)
    const isDecimal = /^\d[\d.,]*$/.test(head) && /^\d/.test(word)
    if (!isAfterAbbreviation && !isAfterTrailingDots && !isDecimal) return true
  }
  return (head.endsWith(':') || tail.startsWith(':')) && !/^\d+:\d*$/.test(head)
}

/** A word beside such signs is a name of something and not for spelling. */
export function looksTechnical(prefix: string, { text, start, end }: WordToken): boolean {
  return (
    /[@/\\:._#$`<>{}=-]/.test(prefix.charAt(start - 1)) ||
    /^(?:[@/\\:_#$`<>{}=(]|\.[A-Za-z])/.test(prefix.slice(end, end + 2)) ||
    /[0-9]/.test(text)
  )
}

/** The words of the text that may be corrected, with offsets into the whole text. */
export function regionTokens(prefix: string): WordToken[] {
  const regionStart = typoRegionStart(prefix)
  return tokenizeWords(prefix.slice(regionStart)).map(({ text, start, end }) => ({
    text,
    start: start + regionStart,
    end: end + regionStart,
  }))
}
