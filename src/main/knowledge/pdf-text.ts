import { inflateSync } from 'node:zlib'
import { MAX_TEXT_LENGTH } from './chunking.ts'

const STREAM_MARKER_LF = 'stream\n'
const STREAM_MARKER_CRLF = 'stream\r\n'
const END_MARKER = 'endstream'
const MAX_STREAM_BYTES = 64 * 1024 * 1024
/** Of all streams together. */
const MAX_INFLATED_BYTES = 512 * 1024 * 1024
/** Several times what is indexed, because much of it may turn out to be blanks. */
const ENOUGH_TEXT = 4 * MAX_TEXT_LENGTH

/**
 * The text that a PDF shows with plain strings. Fonts with an encoding of their own aren't understood: what
 * they show is left out or comes as other letters.
 */
export function extractPdfText(file: Buffer): string {
  const parts: string[] = []
  let inflatedBytes = 0
  let textLength = 0
  for (const stream of streamsOf(file)) {
    const content = inflated(stream)
    inflatedBytes += content.length
    if (inflatedBytes > MAX_INFLATED_BYTES) throw new Error('The streams of the PDF are too large')
    const known = parts.length
    extractTextOperators(content.toString('latin1'), parts)
    for (const part of parts.slice(known)) textLength += part.length
    if (textLength > ENOUGH_TEXT) break
  }
  return normalizePdfText(parts)
}

function* streamsOf(file: Buffer): Generator<Buffer> {
  const nextOf = (marker: string) => {
    let found = -2
    return (from: number) => {
      // A marker that is far away, or missing, isn't looked for again from every stream.
      if (found !== -1 && found < from) found = file.indexOf(marker, from, 'latin1')
      return found
    }
  }
  const nextLf = nextOf(STREAM_MARKER_LF)
  const nextCrlf = nextOf(STREAM_MARKER_CRLF)
  for (let position = 0; ; ) {
    const lf = nextLf(position)
    const crlf = nextCrlf(position)
    if (lf === -1 && crlf === -1) return
    const isCrlf = lf === -1 || (crlf !== -1 && crlf < lf)
    const start = isCrlf ? crlf + STREAM_MARKER_CRLF.length : lf + STREAM_MARKER_LF.length
    const end = file.indexOf(END_MARKER, start, 'latin1')
    if (end === -1) return
    yield file.subarray(start, end)
    position = end + END_MARKER.length
  }
}

function inflated(stream: Buffer): Buffer {
  try {
    return inflateSync(stream, { maxOutputLength: MAX_STREAM_BYTES })
  } catch (thrown) {
    if ((thrown as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') throw thrown
    return stream
  }
}

/** Adds what the text objects of a decoded stream show, grouped by operator. */
function extractTextOperators(content: string, parts: string[]): void {
  for (let start = content.indexOf('BT'); start !== -1; ) {
    const end = content.indexOf('ET', start + 2)
    if (end === -1) return
    const text = content.slice(start + 2, end)
    addStrings(text, parts, /\s*Tj/y)
    addArrays(text, parts)
    addStrings(text, parts, /\s*'/y)
    start = content.indexOf('BT', end + 2)
  }
}

/**
 * Strings that `operator` follows, or all of them. Each character is looked at once: in a large file with
 * brackets that never close, a search from each of them would take minutes.
 */
function addStrings(text: string, parts: string[], operator?: RegExp): void {
  let start = -1
  for (const { 0: bracket, index } of text.matchAll(/[()]/g)) {
    if (bracket === '(') {
      if (start === -1) start = index + 1
      continue
    }
    if (start !== -1 && (!operator || isFollowedBy(text, index + 1, operator))) {
      const piece = text.slice(start, index)
      if (piece.trim()) parts.push(piece)
    }
    start = -1
  }
}

function addArrays(text: string, parts: string[]): void {
  let start = -1
  for (const { 0: mark, index } of text.matchAll(/[[\]\r\n]/g)) {
    if (mark === '[') {
      if (start === -1) start = index + 1
    } else if (mark !== ']') {
      start = -1
    } else if (start !== -1 && isFollowedBy(text, index + 1, /\s*TJ/y)) {
      addStrings(text.slice(start, index), parts)
      start = -1
    }
  }
}

function isFollowedBy(text: string, position: number, operator: RegExp): boolean {
  operator.lastIndex = position
  return operator.test(text)
}

const ESCAPES: Record<string, string> = { n: '\n', r: '\r', t: '\t' }

function normalizePdfText(parts: readonly string[]): string {
  return parts
    .join(' ')
    .replace(/\\([nrt()\\])/g, (_, escaped: string) => ESCAPES[escaped] ?? escaped)
    .replace(/[^\u0020-\u007e\u00a0-\u00ff\u3000-\u9fff\uac00-\ud7af\n]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}
